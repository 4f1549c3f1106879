import type { SessionSnapshot } from '@marwinto/shared/bridge';
import { type FormEvent, use, useCallback, useEffect, useState } from 'react';
import { account } from '../account.ts';
import { Button, ConfirmationContext, Field, formatDesktopFriendlyError, Notice } from '../controls/index.ts';
import { mayLeaveShop } from '../workspaces/index.ts';
import styles from './login.module.css';
import { useOnline } from './use-online.ts';

const SHORTEST_PASSWORD = 8;

export interface PasswordCardProps {
  readonly name: string;
  readonly onDone: (session: SessionSnapshot | null) => void;
  readonly onLogout: () => void;
}

/** The step after the first login of an account. */
export function PasswordCard({ name, onDone, onLogout }: PasswordCardProps) {
  const [password, setPassword] = useState('');
  const [error, setError] = useState('');
  const [isSaving, setIsSaving] = useState(false);

  async function save(event: FormEvent): Promise<void> {
    event.preventDefault();
    if (password.length < SHORTEST_PASSWORD) {
      setError(`密码至少${SHORTEST_PASSWORD}个字符`);
      return;
    }
    setIsSaving(true);
    setError('');
    try {
      onDone(await account.setupInitialPassword({ password }));
    } catch (cause) {
      setError(formatDesktopFriendlyError(cause, '密码保存失败'));
      setIsSaving(false);
    }
  }

  return (
    <form className={styles.loginForm} aria-label="设置密码" onSubmit={save}>
      <header>
        <h2>设置密码</h2>
        <p>{`${name}，第一次登录，请先设一个密码`}</p>
      </header>
      <Field label="新密码" hint="至少 8 位，要有字母和数字">
        <input
          type="password"
          autoComplete="new-password"
          // biome-ignore lint/a11y/noAutofocus: the card is all that the page is for.
          autoFocus
          aria-invalid={error !== ''}
          value={password}
          onChange={(event) => setPassword(event.target.value)}
        />
      </Field>
      <Button variant="primary" type="submit" disabled={isSaving}>
        {isSaving ? '正在保存…' : '保存并进入'}
      </Button>
      <Notice tone="error">{error}</Notice>
      <Button variant="ghost" onClick={onLogout}>
        退出登录
      </Button>
    </form>
  );
}

export interface NoCatalogCardProps {
  readonly session: SessionSnapshot;
  readonly onSession: (session: SessionSnapshot | null) => void;
  readonly onLogout: () => void;
}

const HOW_IT_GETS_IN =
  '联网后会自动上传入账。如果一直没有上传，请店主先恢复你在这家门店的权限，再点「重新检查」。';

/** For a role that may not work in this shop: another shop, or another look once the owner has changed it. */
export function NoCatalogCard({ session, onSession, onLogout }: NoCatalogCardProps) {
  const confirm = use(ConfirmationContext);
  const isOnline = useOnline();
  const [isBusy, setIsBusy] = useState(false);
  const [error, setError] = useState('');
  /** Tells which work of the user is still on this computer alone. */
  const [rest, setRest] = useState('');

  const run = useCallback(async (work: () => Promise<void>): Promise<void> => {
    setIsBusy(true);
    setError('');
    try {
      await work();
    } catch (cause) {
      setError(formatDesktopFriendlyError(cause, '操作失败，请稍后重试'));
    } finally {
      setIsBusy(false);
    }
  }, []);

  useEffect(() => {
    if (isOnline !== null) void run(async () => setRest(await handIn()));
  }, [isOnline, run]);

  /** The stored rights are old by now: only the work itself asks the server for them. */
  async function checkAgain(): Promise<void> {
    setRest(await handIn());
    await account.readTill();
    onSession(await account.currentSession());
  }

  async function leaveFor(shopId: string): Promise<void> {
    if (!(await mayLeaveShop(confirm, { title: '切换门店？', confirmLabel: '仍要切换' }))) return;
    onSession(await account.switchShop(shopId));
  }

  return (
    <section className={styles.loginForm} aria-label="当前门店无开单权限">
      <header>
        <h2>当前门店无开单权限</h2>
        <p>请店主给你的角色开通，或换一家门店</p>
      </header>
      <ul>
        {session.shops.map(({ id, name }) => (
          <li key={id}>
            <Button disabled={isBusy || id === session.shopId} onClick={() => run(() => leaveFor(id))}>
              {name}
            </Button>
          </li>
        ))}
      </ul>
      <Button variant="primary" disabled={isBusy} onClick={() => run(checkAgain)}>
        {isBusy ? '正在上传…' : '重新检查'}
      </Button>
      <Notice tone="warning">{rest}</Notice>
      <Notice tone="error">{error}</Notice>
      <Button variant="ghost" onClick={onLogout}>
        退出登录
      </Button>
    </section>
  );
}

/** Uploads what it can, and says what stays. */
async function handIn(): Promise<string> {
  try {
    await account.assertNoPendingChanges();
    return '';
  } catch (cause) {
    return `${formatDesktopFriendlyError(cause, '还有单据未上传')}，${HOW_IT_GETS_IN}`;
  }
}
