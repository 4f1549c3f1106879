import type { V2EndpointName, V2EndpointOutput } from '@marwinto/shared/server-api';
import type { Handlers } from '../http/call.ts';
import { Refusal } from '../http/refusal.ts';

/** What a model would answer; a chat is answered by the list of its events. A trial brings what it needs. */
export type RecordedAnswers = {
  readonly [Name in ModelEndpoint]?: (input: unknown) => V2EndpointOutput<Name>;
};

type ModelEndpoint = Extract<
  V2EndpointName,
  'ai.chat' | 'ai.suggestProductNames' | 'ocr.recognizePurchaseTable' | 'ocr.recognizeSalesOrder'
>;

export function recognitionHandlers(recorded: RecordedAnswers) {
  const answer =
    <Name extends ModelEndpoint>(name: Name) =>
    (input: unknown): V2EndpointOutput<Name> => {
      const play = recorded[name];
      if (!play) {
        throw new Refusal(503, 'SERVICE_UNAVAILABLE', '本机服务没有智能识别功能，请连接正式的业务服务器');
      }
      return play(input);
    };
  return {
    'ai.chat': answer('ai.chat'),
    'ai.suggestProductNames': answer('ai.suggestProductNames'),
    'ocr.recognizePurchaseTable': answer('ocr.recognizePurchaseTable'),
    'ocr.recognizeSalesOrder': answer('ocr.recognizeSalesOrder'),
  } satisfies Handlers;
}
