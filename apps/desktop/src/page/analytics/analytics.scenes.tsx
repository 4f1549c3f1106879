import type { Answers, Scene, Scenes } from '../testing/scene.ts';
import { ANALYTICS_SCREENS } from './analytics-screen.tsx';
import { ANSWERS, HISTORY, PERIOD } from './testing/conversation.ts';

const analytics = (answers: Answers = {}): Scene => ({
  render: () => <ANALYTICS_SCREENS.analytics.Component />,
  answers: { ...ANSWERS, ...answers },
});

const ASKED = [
  { id: '5', role: 'user', content: '老客户里谁最近没来拿货？', createdAt: 5 },
  { id: '6', role: 'assistant', content: '「最近」按多久算？', createdAt: 6, cards: [PERIOD] },
] as const;

export const scenes: Scenes = {
  问答: analytics(),
  要选一个: analytics({
    loadAnalyticsHistory: async () => ({ ...HISTORY, messages: [...HISTORY.messages, ...ASKED] }),
  }),
  第一次问: analytics({ loadAnalyticsHistory: async () => ({ ...HISTORY, messages: [] }) }),
  读不到历史: analytics({ loadAnalyticsHistory: () => Promise.reject(new Error('请先完成首次同步')) }),
};
