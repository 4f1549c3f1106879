/** The parts of the settings, in the order of their index. */
export const SECTIONS = {
  account: '账号与门店',
  business: '业务设置',
  pricing: '售价设置',
  device: '打印与扫码',
  tenant: '单位、规格与小票',
  master: '基础资料',
  'org-staff': '员工管理',
  'org-roles': '角色与权限',
  'org-shops': '门店管理',
  services: '账号服务',
} as const;

export type SettingsSection = keyof typeof SECTIONS;
