/** What whoever reaches a limit reads: which one it is, and what he can do. */
export function limitReached(whole: string, most: number, parts: string, advice = '请分开保存'): string {
  return `${whole}最多 ${most} ${parts}，${advice}`;
}
