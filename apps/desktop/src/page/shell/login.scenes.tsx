import type { Scenes } from '../testing/scene.ts';
import { AccountScreen } from './account-screen.tsx';
import { LoginCard, type LoginCardProps } from './login-card.tsx';
import { LoginLayout } from './login-layout.tsx';

function login(state: Partial<LoginCardProps>): Scenes[string] {
  return {
    frame: 'window',
    render: () => (
      <LoginLayout>
        <LoginCard {...state} onSendCode={() => undefined} onLogin={() => undefined} />
      </LoginLayout>
    ),
  };
}

export const scenes: Scenes = {
  账号: { frame: 'window', render: () => <AccountScreen />, answers: { sendCode: async () => undefined } },
  登录: login({}),
  正在发送验证码: login({ waitingFor: 'code' }),
  验证码已发送: login({ codeSentTo: '', resendIn: 42 }),
  验证码错误: login({ codeSentTo: '', error: '验证码错误，请重新输入' }),
  正在登录: login({ codeSentTo: '', waitingFor: 'login' }),
};
