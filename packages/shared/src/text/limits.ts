/** The message for a reached limit: it names the limit and says how to go on. */
export function limitReached(whole: string, most: number, parts: string, advice = '请分开保存'): string {
  return `${whole}最多 ${most} ${parts}，${advice}`;
}
