import type { ReactNode } from 'react';
import { BrandMark, Icon, type IconName, Ridges } from '../controls/index.ts';
import styles from './login.module.css';

const FEATURES: readonly (readonly [icon: IconName, text: string])[] = [
  ['cashier', '键盘即可完成开单与收款'],
  ['offline', '断网照常开单，恢复网络后上传'],
  ['reports', '今日看板与畅滞销一目了然'],
];

/** Frames the login card. */
export function LoginLayout({ children }: { readonly children: ReactNode }) {
  return (
    <main className={styles.login} data-login>
      <Ridges />
      <div className={styles.loginContent}>
        <section className={styles.loginPitch}>
          <p className={styles.loginBrand}>
            <BrandMark size={28} />
            岚铺
          </p>
          <h1>门店经营，一台电脑就够了</h1>
          <p className={styles.loginSummary}>收银开单、进销存、资金往来与经营报表，与手机端共用同一套账。</p>
          <ul>
            {FEATURES.map(([icon, text]) => (
              <li key={icon}>
                <Icon name={icon} size={20} />
                {text}
              </li>
            ))}
          </ul>
        </section>
        <section className={styles.loginCard}>{children}</section>
      </div>
    </main>
  );
}
