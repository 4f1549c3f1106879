/*
 * Shows the login card once for each entry of a list of props, side by side, with handlers that do
 * nothing.
 */
import { Panel } from '../page/controls/index.ts';
import { LoginCard, type LoginCardProps } from '../page/shell/login-card.tsx';

/**
 * An entry's JSON is its React key, so no two may be equal.
 */
const STATES: readonly Partial<LoginCardProps>[] = [
  {},
  { waitingFor: 'code' },
  { isCodeSent: true, resendIn: 42 },
  { isCodeSent: true, error: '验证码错误，请重新输入' },
  { isCodeSent: true, waitingFor: 'login' },
];

export function LoginCards() {
  return (
    <Panel label="登录" title="登录" className="gallery-wide">
      <div className="gallery-cards">
        {STATES.map((state) => (
          <div key={JSON.stringify(state)} className="login-card">
            <LoginCard {...state} onSendCode={() => undefined} onLogin={() => undefined} />
          </div>
        ))}
      </div>
    </Panel>
  );
}
