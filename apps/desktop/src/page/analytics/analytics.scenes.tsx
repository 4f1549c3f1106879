import type { Answers, Scene, Scenes } from '../testing/scene.ts';
import { ANALYTICS_SCREENS } from './analytics-screen.tsx';
import { ANSWERS, HISTORY, MANY_CARDS, PERIOD } from './testing/conversation.ts';

const analytics = (answers: Answers = {}): Scene => ({
  render: () => <ANALYTICS_SCREENS.analytics.Component />,
  answers: { ...ANSWERS, ...answers },
});

const ASKED = [
  { id: '5', role: 'user', content: '老客户里谁最近没来拿货？', createdAt: 5 },
  { id: '6', role: 'assistant', content: '「最近」按多久算？', createdAt: 6, cards: [PERIOD] },
] as const;

const OVERVIEW = [
  { id: '7', role: 'user', content: '整体看一下', createdAt: 7 },
  { id: '8', role: 'assistant', content: '都在下面。', createdAt: 8, cards: MANY_CARDS },
] as const;

const MONTHS = Array.from({ length: 24 }, (_, month) => ({
  id: String(month),
  label: `过去 ${month + 1} 个月`,
}));

export const scenes: Scenes = {
  问答: analytics(),
  各种卡片: analytics({ loadAnalyticsHistory: async () => ({ ...HISTORY, messages: OVERVIEW }) }),
  要选一个: analytics({
    loadAnalyticsHistory: async () => ({ ...HISTORY, messages: [...HISTORY.messages, ...ASKED] }),
  }),
  选项很多: analytics({
    loadAnalyticsHistory: async () => ({
      ...HISTORY,
      messages: [{ ...ASKED[1], cards: [{ ...PERIOD, payload: { mode: 'select', items: MONTHS } }] }],
    }),
  }),
  第一次问: analytics({ loadAnalyticsHistory: async () => ({ ...HISTORY, messages: [] }) }),
  读不到历史: analytics({ loadAnalyticsHistory: () => Promise.reject(new Error('请先完成首次同步')) }),
};
