/** For messages that the disk refuses. The host holds them, and tries again for as long as it runs. */
export const unsavedText = (reason: string): string =>
  `会话消息还没能保存（${reason}）。问题解决后会自动补存，在那之前请不要退出 Riziro`;
