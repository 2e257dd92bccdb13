/** A chat's file lies in a folder of its conversation, here and on a Core. */
export function conversationOfFile(localPath: string): string {
  const [, coreId, path] = /^core-chat-file:([^:]+):(.+)$/s.exec(localPath) ?? [];
  if (!coreId || !path) return localPath.split("/")[0]!;
  return `core-chat:${coreId}:${decodeURIComponent(path).split("/")[0]}`;
}
