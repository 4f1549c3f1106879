import { useState } from 'react';
import { account } from '../account.ts';
import { formatDesktopFriendlyError } from '../controls/index.ts';
import { LoginCard, type LoginCardProps } from './login-card.tsx';
import { LoginLayout } from './login-layout.tsx';
import { useCountdown } from './use-countdown.ts';

const RESEND_SECONDS = 60;

/** The root of the page. */
export function AccountScreen() {
  const [waitingFor, setWaitingFor] = useState<LoginCardProps['waitingFor']>();
  const [error, setError] = useState('');
  const [isCodeSent, setIsCodeSent] = useState(false);
  const [resendIn, startCountdown] = useCountdown();

  async function sendCode(phone: string): Promise<void> {
    setWaitingFor('code');
    setError('');
    try {
      await account.sendCode(phone);
      setIsCodeSent(true);
      startCountdown(RESEND_SECONDS);
    } catch (cause) {
      setError(formatDesktopFriendlyError(cause, '验证码发送失败'));
    } finally {
      setWaitingFor(undefined);
    }
  }

  async function login(phone: string, code: string): Promise<void> {
    setWaitingFor('login');
    setError('');
    try {
      await account.login(phone, code);
    } catch (cause) {
      setError(formatDesktopFriendlyError(cause, '登录失败'));
    } finally {
      setWaitingFor(undefined);
    }
  }

  return (
    <LoginLayout>
      <LoginCard
        waitingFor={waitingFor}
        error={error}
        isCodeSent={isCodeSent}
        resendIn={resendIn}
        onSendCode={sendCode}
        onLogin={login}
      />
    </LoginLayout>
  );
}
