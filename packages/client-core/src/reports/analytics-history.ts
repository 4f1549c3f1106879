import { type Database, eq, type RowOf, sortBy } from '@marwinto/object-store';
import {
  type AnalyticsRequestHistoryEntry,
  buildAssistantRequestHistoryEntry,
  type PersistedAnalyticsMessage,
} from '@marwinto/shared/analytics';
import type { AnalyticsHistory, AnalyticsMessageInput, AnalyticsOwner } from '@marwinto/shared/bridge';
import {
  AiConversation,
  AiMessage,
  authorizeSystemSyncWrite,
  dbWriteTransaction,
  fetchInFieldChunks,
} from '../database/index.ts';

type Owner = Pick<AnalyticsOwner, 'tenantId' | 'userId'>;

export interface AppendedMessage extends AnalyticsMessageInput {
  readonly owner?: Owner | undefined;
}

const TITLE_LENGTH = 40;
const authority = authorizeSystemSyncWrite('local_metadata');

/** The users' questions about the business with their answers, which stay on this computer. */
export class AiConversationService {
  private readonly database: Database;

  constructor(database: Database) {
    this.database = database;
  }

  /** The conversation that was used last, or a new one. */
  async loadOrCreateActiveConversation(owner: Owner): Promise<Omit<AnalyticsHistory, 'owner'>> {
    const latest = this.conversationsOf(owner).with(sortBy('updated_at', 'desc')).firstRow();
    const { id: conversationId } = latest ?? (await this.createConversation(owner));
    const messages = this.database
      .collection(AiMessage)
      .query(eq('conversation_id', conversationId), sortBy('created_at'))
      .rows()
      .map(mapMessageRecord);
    return { conversationId, messages, requestHistory: buildRequestHistory(messages) };
  }

  async createConversation({ tenantId, userId }: Owner): Promise<RowOf<AiConversation>> {
    return await dbWriteTransaction(this.database, {
      authority,
      writeSync: (_, transaction) => {
        const now = Date.now();
        const conversation = this.database.collection(AiConversation).prepareCreateFromRaw({
          tenant_id: tenantId,
          user_id: userId,
          created_at: now,
          updated_at: now,
        });
        transaction.add(conversation);
        return conversation.raw;
      },
    });
  }

  async appendMessage(message: AppendedMessage): Promise<RowOf<AiMessage>> {
    const { conversationId, role, content, turn, cards = [], owner } = message;
    return await dbWriteTransaction(this.database, {
      authority,
      writeSync: (_, transaction) => {
        const conversation = this.database.collection(AiConversation).find(conversationId);
        const { tenantId, userId, title, raw } = conversation;
        if (owner && (owner.tenantId !== tenantId || owner.userId !== userId)) {
          throw new Error('经营分析会话已切换');
        }
        // A question and its answer stay in their order, also when the clock is set back between them.
        const now = Math.max(Date.now(), raw.updated_at + 1);
        const row = this.database.collection(AiMessage).prepareCreateFromRaw({
          conversation_id: conversationId,
          role,
          content,
          turn_json: turn && JSON.stringify(turn),
          cards_json: cards.length > 0 ? JSON.stringify(cards) : null,
          created_at: now,
        });
        const question = role === 'user' ? content.trim() : '';
        conversation.prepareUpdate((changed) => {
          changed.setUntracked('updated_at', now);
          if (!title && question) changed.title = question.slice(0, TITLE_LENGTH);
        });
        transaction.add(row, conversation);
        return row.raw;
      },
    });
  }

  /** Forgets all that the user has asked, and begins anew. */
  async clearConversation(owner: Owner): Promise<{ readonly conversationId: string }> {
    await dbWriteTransaction(this.database, {
      authority,
      writeSync: (_, transaction) => {
        const conversations = this.conversationsOf(owner).models();
        const ids = conversations.map(({ id }) => id);
        const messages = fetchInFieldChunks(this.database, AiMessage, 'conversation_id', ids);
        const rows = messages.map((row) => this.database.collection(AiMessage).modelOf(row));
        transaction.add([...rows, ...conversations].map((model) => model.prepareDestroyPermanently()));
      },
    });
    const { id: conversationId } = await this.createConversation(owner);
    return { conversationId };
  }

  private conversationsOf({ tenantId, userId }: Owner) {
    return this.database.collection(AiConversation).query(eq('tenant_id', tenantId), eq('user_id', userId));
  }
}

/** The conversation so far, as it goes along with the next question. */
export function buildRequestHistory(
  messages: readonly PersistedAnalyticsMessage[],
): AnalyticsRequestHistoryEntry[] {
  return messages.flatMap(({ role, content, turn, cards }) => {
    if (role !== 'user') return buildAssistantRequestHistoryEntry(content, cards) ?? [];
    return { role, turn: turn ?? { type: 'user_text_turn', text: content } };
  });
}

function mapMessageRecord(row: RowOf<AiMessage>): PersistedAnalyticsMessage {
  const { id, role, content, created_at: createdAt, turn_json: turn, cards_json: cards } = row;
  return {
    id,
    role: role === 'user' ? 'user' : 'assistant',
    content,
    createdAt,
    ...(turn && { turn: JSON.parse(turn) }),
    ...(cards && { cards: JSON.parse(cards) }),
  };
}
