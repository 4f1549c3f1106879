import { unformatPhoneNumber } from '@marwinto/shared/text';
import { type FormEvent, type KeyboardEvent, type RefObject, useEffect, useRef, useState } from 'react';
import { Button, Field, Notice } from '../controls/index.ts';
import styles from './login.module.css';

const PHONE_DIGITS = 11;
const CODE_DIGITS = 4;

export interface LoginCardProps {
  /** The answer that the card waits for. */
  readonly waitingFor?: 'code' | 'login' | undefined;
  readonly error?: string;
  /** The number that the last code went to. Another one needn't wait. */
  readonly codeSentTo?: string | undefined;
  /** Seconds until that number may be sent another one. */
  readonly resendIn?: number;
  onSendCode(phone: string): void;
  onLogin(phone: string, code: string): void;
}

export function LoginCard({
  waitingFor,
  error,
  codeSentTo,
  resendIn = 0,
  onSendCode,
  onLogin,
}: LoginCardProps) {
  const [phone, setPhone] = useState('');
  const [code, setCode] = useState('');
  const [complaint, setComplaint] = useState('');
  const phoneInput = useRef<HTMLInputElement>(null);
  const codeInput = useRef<HTMLInputElement>(null);
  const isCodeSent = phone === codeSentTo;
  const isCodeFresh = isCodeSent && resendIn > 0;
  const canSendCode = !waitingFor && !isCodeFresh;

  useEffect(() => {
    if (isCodeFresh) codeInput.current?.focus();
  }, [isCodeFresh]);

  // The next code takes the place of the wrong one.
  useEffect(() => {
    if (error && codeInput.current?.value) codeInput.current.select();
  }, [error]);

  function isComplete(text: string, digits: number, name: string, input: RefObject<HTMLElement | null>) {
    const isMissing = text.length < digits;
    setComplaint(isMissing ? `请输入 ${digits} 位${name}` : '');
    if (isMissing) input.current?.focus();
    return !isMissing;
  }

  const isPhoneComplete = () => isComplete(phone, PHONE_DIGITS, '手机号', phoneInput);
  const isCodeComplete = () => isComplete(code, CODE_DIGITS, '验证码', codeInput);

  function sendCode(): void {
    if (canSendCode && isPhoneComplete()) onSendCode(phone);
  }

  function sendCodeOnEnter(event: KeyboardEvent): void {
    if (event.key !== 'Enter' || code) return;
    event.preventDefault();
    sendCode();
  }

  function login(event: FormEvent): void {
    event.preventDefault();
    if (!waitingFor && isPhoneComplete() && isCodeComplete()) onLogin(phone, code);
  }

  return (
    <form className={styles.loginForm} aria-label="登录" onSubmit={login}>
      <header>
        <h2>登录</h2>
        <p>使用手机号和短信验证码</p>
      </header>
      <Field label="手机号">
        <input
          ref={phoneInput}
          type="tel"
          autoComplete="off"
          // biome-ignore lint/a11y/noAutofocus: the card is all that the page is for.
          autoFocus
          value={phone}
          onChange={(event) => {
            const digits = digitsOf(event.target.value, PHONE_DIGITS);
            // A code belongs to the number that it was sent to.
            if (digits !== phone) setCode('');
            setPhone(digits);
          }}
          onKeyDown={sendCodeOnEnter}
        />
      </Field>
      <div className={styles.loginCode}>
        <Field label="验证码">
          <input
            ref={codeInput}
            inputMode="numeric"
            autoComplete="off"
            value={code}
            onChange={(event) => setCode(digitsOf(event.target.value, CODE_DIGITS))}
          />
        </Field>
        <Button disabled={!canSendCode} onClick={sendCode}>
          {sendLabel(waitingFor === 'code', isCodeSent, isCodeFresh ? resendIn : 0)}
        </Button>
      </div>
      <Button variant="primary" type="submit" disabled={waitingFor === 'login'}>
        {waitingFor === 'login' ? '正在登录…' : '登录'}
      </Button>
      <Notice tone="error">{complaint || error}</Notice>
    </form>
  );
}

function digitsOf(text: string, most: number): string {
  return unformatPhoneNumber(text).replace(/\D/g, '').slice(0, most);
}

function sendLabel(isSending: boolean, isCodeSent: boolean, resendIn: number): string {
  if (isSending) return '正在发送…';
  if (resendIn > 0) return `${resendIn} 秒后重发`;
  return isCodeSent ? '重新发送' : '获取验证码';
}
