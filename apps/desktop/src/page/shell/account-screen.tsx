import type { SessionSnapshot } from '@marwinto/shared/bridge';
import { use, useCallback, useEffect, useRef, useState } from 'react';
import { account, onAccountEvent } from '../account.ts';
import {
  ConfirmationContext,
  ConfirmationProvider,
  formatDesktopFriendlyError,
  Notice,
  Progress,
} from '../controls/index.ts';
import { LEFT_BEHIND, mayLeaveShop } from '../workspaces/index.ts';
import { AppShell } from './app-shell.tsx';
import { FaultNotice } from './fault-notice.tsx';
import { LoginCard, type LoginCardProps } from './login-card.tsx';
import { LoginLayout } from './login-layout.tsx';
import { NoCatalogCard, PasswordCard } from './session-cards.tsx';
import { useCountdown } from './use-countdown.ts';

const RESEND_SECONDS = 60;

/** The root of the page. */
export function AccountScreen() {
  return (
    <FaultNotice>
      <ConfirmationProvider>
        <Account />
      </ConfirmationProvider>
    </FaultNotice>
  );
}

function Account() {
  const confirm = use(ConfirmationContext);
  /** Undefined until the application has answered. */
  const [session, setSession] = useState<SessionSnapshot | null>();
  const [isLeaving, setIsLeaving] = useState(false);
  /** The message that the next screen shows first. */
  const [notice, setNotice] = useState<string>();

  const [trouble, setTrouble] = useState('');
  useEffect(() => onAccountEvent('server-trouble', setTrouble), []);

  const isWaiting = useRef(false);
  /** Whether bills of the login that has ended are still on this computer. */
  const [isLeftBehind, setIsLeftBehind] = useState(false);
  const noteWaiting = useCallback((isNow: boolean) => {
    isWaiting.current = isNow;
  }, []);

  useEffect(() => {
    const stop = onAccountEvent('session-ended', (reason) => {
      setNotice(reason);
      setIsLeftBehind(isWaiting.current);
    });
    const stopLeft = onAccountEvent('rest-uploaded', () => setIsLeftBehind(false));
    return () => {
      stop();
      stopLeft();
    };
  }, []);

  useEffect(() => {
    const stop = onAccountEvent('session-changed', setSession);
    // The event is newer than the answer, which never waits for the server.
    account.currentSession().then(
      (stored) => setSession((known) => (known === undefined ? stored : known)),
      () => setSession((known) => known ?? null),
    );
    return stop;
  }, []);

  /** The last bills go out first, which may take a while. */
  async function logout(): Promise<void> {
    if (isLeaving) return;
    setIsLeaving(true);
    try {
      if (await mayLeaveShop(confirm, { title: '退出登录？', confirmLabel: '仍要退出' })) {
        await account.logout();
        setNotice(undefined);
        setSession(null);
      }
    } finally {
      setIsLeaving(false);
    }
  }

  function update(next: SessionSnapshot, news?: string): void {
    setNotice(news);
    setSession(next);
  }

  if (session === undefined) return <Starting trouble={trouble} />;
  if (!session) {
    const reason = notice && isLeftBehind ? `${notice}。${LEFT_BEHIND}` : notice;
    return <Login reason={reason} trouble={trouble} onLogin={(entered) => update(entered)} />;
  }
  if (session.needsPasswordSetup) {
    return (
      <LoginLayout>
        <PasswordCard name={session.name} onDone={setSession} onLogout={logout} />
      </LoginLayout>
    );
  }
  if (!session.canReadCatalog) {
    return (
      <LoginLayout>
        <NoCatalogCard session={session} onSession={setSession} onLogout={logout} />
      </LoginLayout>
    );
  }
  return (
    <AppShell
      session={session}
      notice={notice}
      trouble={trouble}
      isLeaving={isLeaving}
      onSessionUpdated={update}
      onWaiting={noteWaiting}
      onLogout={() => void logout()}
    />
  );
}

/** Nothing for the moment that an answer takes; the first start of all takes longer. */
function Starting({ trouble }: { readonly trouble: string }) {
  const [isLate, setIsLate] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setIsLate(true), 400);
    return () => clearTimeout(timer);
  }, []);
  if (!isLate) return null;
  return (
    <LoginLayout>
      <Progress label="正在启动" />
      <Notice tone="warning">{trouble}</Notice>
    </LoginLayout>
  );
}

interface LoginProps {
  /** Why somebody has to sign in again. */
  readonly reason: string | undefined;
  /** Why nobody can sign in just now. */
  readonly trouble: string;
  readonly onLogin: (session: SessionSnapshot) => void;
}

function Login({ reason = '', trouble, onLogin }: LoginProps) {
  const [waitingFor, setWaitingFor] = useState<LoginCardProps['waitingFor']>();
  /** Takes the place of the reason. */
  const [error, setError] = useState<string>();
  const [codeSentTo, setCodeSentTo] = useState<string>();
  const [resendIn, startCountdown] = useCountdown();

  async function sendCode(phone: string): Promise<void> {
    setWaitingFor('code');
    setError('');
    try {
      await account.sendCode(phone);
      setCodeSentTo(phone);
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
      onLogin(await account.login(phone, code));
    } catch (cause) {
      setError(formatDesktopFriendlyError(cause, '登录失败'));
      setWaitingFor(undefined);
    }
  }

  return (
    <LoginLayout>
      <LoginCard
        waitingFor={waitingFor}
        error={trouble || (error ?? reason)}
        codeSentTo={codeSentTo}
        resendIn={resendIn}
        onSendCode={sendCode}
        onLogin={login}
      />
    </LoginLayout>
  );
}
