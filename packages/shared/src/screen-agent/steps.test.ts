import { describe, expect, it } from 'vitest';
import { isBlockingCardAction } from './cards.ts';
import { isScreenAgentAction, isScreenAgentStep, parseScreenAgentSteps } from './steps.ts';

const tap = { op: 'tap', targetRef: 'save', value: 1 };

it.each([
  [tap, true],
  [{ op: 'tap', targetRef: '' }, false],
  [{ op: 'setValue', targetRef: 'price', value: 0 }, true],
  [{ op: 'setValue', targetRef: 'price', value: '' }, true],
  [{ op: 'setValue', targetRef: 'price', value: null }, false],
  [{ op: 'invoke', toolName: 'unknown', args: {} }, true],
  [{ op: 'invoke', toolName: 'addProduct', args: [] }, false],
  [{ op: 'press', targetRef: 'save' }, false],
  [null, false],
])('%j is a step: %s', (value, isStep) => {
  expect(isScreenAgentStep(value)).toBe(isStep);
});

it('parses a list of steps whole or not at all', () => {
  expect(parseScreenAgentSteps([tap])).toEqual([tap]);
  expect(parseScreenAgentSteps([])).toEqual([]);
  expect(parseScreenAgentSteps([tap, {}])).toBeNull();
  expect(parseScreenAgentSteps({ length: 0 })).toBeNull();
});

describe('an action', () => {
  const action = {
    kind: 'screen_agent',
    protocolVersion: 8,
    screenId: 'sales',
    snapshotId: 's1',
    steps: [tap],
    groupRefsByStep: [[]],
    pending: [],
  };

  it.each([
    [{}, true],
    [
      {
        steps: [],
        groupRefsByStep: [],
        pending: [{ groupRef: 'g', sourceText: '加货', question: '几件？' }],
      },
      true,
    ],
    [{ groupRefsByStep: [] }, false],
    [{ groupRefsByStep: [['']] }, false],
    [{ protocolVersion: '8' }, false],
    [{ screenId: 'Sales' }, false],
    [{ pending: [{ groupRef: 'g' }] }, false],
  ])('with %j is taken: %s', (change, isAction) => {
    expect(isScreenAgentAction({ ...action, ...change })).toBe(isAction);
  });

  it('is a card that blocks only when it says so', () => {
    expect(isBlockingCardAction({ interactionMode: 'blocking' })).toBe(true);
    expect(isBlockingCardAction({})).toBe(false);
  });
});
