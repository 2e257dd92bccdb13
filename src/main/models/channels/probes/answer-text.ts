/** What people can read of the answers that were not meant for them. */

/** The part of an error's body that a person can read. */
export function excerpt(body: string, length: number): string {
  return (isPage(body) ? describePage(body) : (ownMessage(body) ?? body)).replace(/\s+/g, " ").trim().slice(0, length);
}

export const isPage = (body: string): boolean => /^\s*<(!doctype|html|head|body)/i.test(body);

export function describePage(body: string): string {
  const title = /<title[^>]*>([^<]{1,80})/i.exec(body)?.[1]?.trim();
  return `返回的是网页${title ? `「${title}」` : ""}，不是 API`;
}

/** Every protocol puts its sentence into "error", most of them one level deeper. */
function ownMessage(body: string): string | undefined {
  try {
    const { error, message } = JSON.parse(body) as { error?: string | { message?: string }; message?: string };
    const found = typeof error === "object" ? error?.message : (error ?? message);
    return typeof found === "string" && found ? found : undefined;
  } catch {
    return undefined;
  }
}
