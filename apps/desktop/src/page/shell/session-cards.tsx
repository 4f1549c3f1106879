import type { SessionSnapshot } from '@marwinto/shared/bridge';
import { type FormEvent, useState } from 'react';
import { account } from '../account.ts';
import { Button, Field, formatDesktopFriendlyError, Notice } from '../controls/index.ts';
import styles from './login.module.css';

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
      <Field label="新密码">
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

/** For a role that may not work in this shop: another shop, or another look once the owner has changed it. */
export function NoCatalogCard({ session, onSession, onLogout }: NoCatalogCardProps) {
  const [isBusy, setIsBusy] = useState(false);
  const [error, setError] = useState('');

  /** The stored rights are old by now: only the work itself asks the server for them. */
  async function checkAgain(): Promise<SessionSnapshot | null> {
    await account.readTill();
    return await account.currentSession();
  }

  async function run(work: () => Promise<SessionSnapshot | null>): Promise<void> {
    setIsBusy(true);
    setError('');
    try {
      onSession(await work());
    } catch (cause) {
      setError(formatDesktopFriendlyError(cause, '操作失败，请稍后重试'));
    } finally {
      setIsBusy(false);
    }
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
            <Button
              disabled={isBusy || id === session.shopId}
              onClick={() => run(() => account.switchShop(id))}
            >
              {name}
            </Button>
          </li>
        ))}
      </ul>
      <Button variant="primary" disabled={isBusy} onClick={() => run(checkAgain)}>
        重新检查
      </Button>
      <Notice tone="error">{error}</Notice>
      <Button variant="ghost" onClick={onLogout}>
        退出登录
      </Button>
    </section>
  );
}
