/*
 * Pins what the chat and name-suggestion schemas accept, what they change on the way through and
 * what they refuse. The chat cases start from one minimal valid body and spread a single change
 * over it, so a refusal can be traced to that change. The name cases do the same with one valid
 * request. Accepted input is compared with the parsed result, because parsing also trims texts,
 * drops fields and fills in lists.
 */
import { describe, expect, it } from 'vitest';
import {
  aiChatBodySchema,
  suggestProductNamesRequestSchema,
  suggestProductNamesResponseSchema,
} from './ai-sales-requests.ts';

/**
 * A role alone makes a valid message: content, parts and turn are all optional.
 */
const messages = [{ role: 'user' }];

const operable = { targetRef: 'save', type: 'button', label: '保存' };
/**
 * The blanks around the first axis name are deliberate: they show that parsing trims the context
 * of a snapshot.
 */
const snapshot = {
  context: { specAxes: { axis1: ' 颜色 ', axis2: '尺码' } },
  operables: [operable],
  toolNames: ['addProduct'],
};
const screenAgent = { protocolVersion: 8, screenId: 'purchase', snapshotId: 's1', snapshot };

/**
 * The valid messages come first in the spread, so a body with its own `messages` replaces them. A
 * body that passes has no error and yields an empty list.
 */
const issuesOf = (body: object) =>
  aiChatBodySchema.safeParse({ messages, ...body }).error?.issues.map(({ message }) => message) ?? [];

describe('the chat request', () => {
  // Unknown fields vanish at the top level and inside a message. Inside `screenAgent` they are
  // refused instead, as the screen cases below show.
  it('drops fields it does not know and trims the context of the screen', () => {
    const body = { messages: [{ role: 'user', more: 1 }], target: 'screenAgent', screenAgent, more: 1 };
    expect(aiChatBodySchema.parse(body)).toEqual({
      messages,
      target: 'screenAgent',
      screenAgent: {
        ...screenAgent,
        snapshot: { ...snapshot, context: { specAxes: { axis1: '颜色', axis2: '尺码' } } },
      },
    });
  });

  // The rule on `target` and `screenAgent` is tested from both sides, and a missing target counts
  // as one that isn't for a screen. Comparing the whole list also proves that no second issue
  // comes along.
  it.each([
    [{ messages: [] }, '至少需要一条消息'],
    [{ target: 'screenAgent' }, 'screenAgent_required'],
    [{ target: 'analytics', screenAgent }, 'screenAgent_not_allowed'],
    [{ screenAgent }, 'screenAgent_not_allowed'],
  ])('%j is refused: %s', (body, message) => {
    expect(issuesOf(body)).toEqual([message]);
  });

  // Each body breaks one field. The last turn lacks its `cardType`; its empty `cardId` and
  // `replyType` would pass. A turn that fits neither form still counts as one issue, not one for
  // each form tried.
  it.each([
    { salesMeasureUnits: false },
    { conversationId: '1' },
    { messages: [{ role: 'user', turn: { type: 'user_text_turn', text: '' } }] },
    { messages: [{ role: 'user', turn: { type: 'card_reply_turn', cardId: '', replyType: '' } }] },
  ])('%j is refused', (body) => {
    expect(issuesOf(body)).toHaveLength(1);
  });

  // Each change replaces a whole top-level field of the payload, which is why the snapshot is
  // spread again to alter one part of it. The number of issues is left open here.
  it.each([
    { screenId: 'other' },
    { protocolVersion: 7 },
    { snapshotId: '' },
    { more: 1 },
    { snapshot: { ...snapshot, more: 1 } },
    { snapshot: { ...snapshot, context: { counts: [] } } },
    { snapshot: { ...snapshot, operables: [{ ...operable, type: 'link' }] } },
    { snapshot: { ...snapshot, operables: [{ ...operable, more: 1 }] } },
  ])('a screen request with %j is refused', (change) => {
    expect(issuesOf({ target: 'screenAgent', screenAgent: { ...screenAgent, ...change } })).not.toEqual([]);
  });

  // The quantity must be there but may be negative: -1 passes, while a missing one is refused.
  it('carries the answer to a card', () => {
    const reply = { type: 'card_reply_turn', cardId: '', cardType: 'decision', replyType: '' };
    const item = { itemId: '1', selectedOptionId: 'p1', quantity: -1 };
    const turnOf = (resolvedItem: object) => ({
      messages: [{ role: 'user', turn: { ...reply, resolvedItems: [resolvedItem] } }],
    });
    expect(issuesOf(turnOf(item))).toEqual([]);
    expect(issuesOf(turnOf({ ...item, quantity: undefined }))).toHaveLength(1);
  });
});

describe('name suggestions', () => {
  // Neither list of products is given, so the parsed result shows their defaults.
  const request = { productCode: ' A1 外套 ', pinyinSyllables: ['wai', 'tao'] };

  it('are asked for with trimmed texts and complete lists', () => {
    expect(suggestProductNamesRequestSchema.parse(request)).toEqual({
      productCode: 'A1 外套',
      pinyinSyllables: ['wai', 'tao'],
      existingProducts: [],
      excludedCandidates: [],
    });
  });

  // 65 syllables and a syllable of 33 letters are each one past the limits of 64 and 32. A blank
  // code is trimmed to nothing and then fails the minimum of one character. Setting
  // `pinyinSyllables` to undefined removes it, and unlike the two product lists it has no default.
  it.each([
    { productCode: ' ' },
    { pinyinSyllables: undefined },
    { pinyinSyllables: Array(65).fill('a') },
    { pinyinSyllables: ['a'.repeat(33)] },
    { spokenText: '' },
    { existingProducts: Array(101).fill('A') },
    { excludedCandidates: Array(16).fill('A') },
    { excludedCandidates: ['A'.repeat(51)] },
  ])('are not asked for with %j', (change) => {
    expect(suggestProductNamesRequestSchema.safeParse({ ...request, ...change }).success).toBe(false);
  });

  it('come as at most three names', () => {
    expect(suggestProductNamesResponseSchema.parse({ candidates: [' 大衣 '] })).toEqual({
      candidates: ['大衣'],
    });
    // Four names are one too many, and a blank name is refused rather than dropped from the list.
    for (const candidates of [Array(4).fill('大衣'), [' ']]) {
      expect(suggestProductNamesResponseSchema.safeParse({ candidates }).success).toBe(false);
    }
  });
});
