import type { DraftChange, DraftKind } from "@riziro/shared/messages";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { toast } from "../../lib/toast";
import { readEarlierDrafts } from "./earlier-drafts";

interface KeptDrafts<Value> {
  readAll(): Promise<Map<string, Value>>;
  read(key: string): Promise<Value | undefined>;
  /** The host gets it at once. What the disk refuses is tried again; until it is kept, the window does not close unasked. */
  write(changes: readonly (readonly [key: string, value: Value | null])[]): void;
  /**
   * Drops drafts whose sessions are deleted. Other windows hear of that themselves, and somebody may be writing there.
   */
  forget(keys: readonly string[]): Promise<void>;
  /** Calls back with what other windows have written; returns the end of it. */
  follow(take: (changes: readonly (readonly [key: string, value: Value | null])[]) => void): () => void;
}

const RETRY_MS = 2_000;
/** Who closes the window again so soon has read what will be lost. */
const GIVING_UP_MS = 15_000;

/** What people have written and not handed over yet lies with the host. `what` names it in notices. */
export function openKeptDrafts<Value>(kind: DraftKind, what: string): KeptDrafts<Value> {
  type Change = readonly [key: string, value: Value | null];
  /** What is not on the disk yet. */
  const unconfirmed = new Map<string, Value | null>();
  /** What the host has not even heard of: what it tells of other windows is older. */
  const underWay = new Map<string, number>();
  let order = 0;
  const noticeId = `drafts-${kind}`;
  let takeover: Promise<readonly DraftChange[]> | undefined;
  let isTakenOver = false;
  let failures = 0;
  let heldAt = -Infinity;

  /** The drafts of an earlier version, for who asks the host before it has them. */
  async function earlierDrafts(): Promise<readonly DraftChange[]> {
    if (isTakenOver) return [];
    const drafts = await (takeover ??= readEarlierDrafts(kind));
    isTakenOver = true;
    return drafts;
  }

  function confirm(changes: readonly Change[]): void {
    for (const [key, value] of changes) if (unconfirmed.get(key) === value) unconfirmed.delete(key);
    if (failures > 0 && unconfirmed.size === 0) {
      failures = 0;
      toast.dismiss(noticeId);
    }
  }

  function followArrivals(): void {
    desktopAPI.onDraftsReceived((receivedKind, received) => {
      if (receivedKind !== kind) return;
      for (const [key, sent] of underWay) if (sent <= received) underWay.delete(key);
    });
  }

  async function send(changes: readonly Change[]): Promise<void> {
    if (order === 0) followArrivals();
    order++;
    for (const [key] of changes) underWay.set(key, order);
    try {
      await desktopAPI.writeDrafts(kind, changes, order);
      confirm(changes);
    } catch (error) {
      console.error(`[草稿] ${what}保存失败:`, error);
      // The line to the host may only have been broken for a moment.
      if (++failures === 2) {
        toast.error(`${what}暂时没能保存`, {
          id: noticeId,
          description: `${failureText(error)}。会继续重试，在那之前退出会丢失。`,
          duration: Infinity,
          closeButton: true,
        });
      }
      setTimeout(() => {
        const left = changes.filter(([key, value]) => unconfirmed.get(key) === value);
        if (left.length > 0) void send(left);
      }, RETRY_MS);
    }
  }

  function saveBeforeClosing(closing: Event): void {
    const changes = [...unconfirmed];
    if (changes.length === 0) return;
    if (desktopAPI.writeDraftsSync(kind, changes)) return confirm(changes);
    if (closing.timeStamp - heldAt < GIVING_UP_MS) return;
    heldAt = closing.timeStamp;
    closing.preventDefault();
    toast.error(`${what}没能保存，窗口没有关闭`, {
      id: noticeId,
      description: "磁盘可能已满。请腾出空间，或先把内容复制到别处。再次关闭将放弃它。",
      duration: Infinity,
      closeButton: true,
    });
  }
  window.addEventListener("riziro:closing", saveBeforeClosing);

  return {
    // The host is asked first: what is written from now on is newer.
    async readAll() {
      const kept = desktopAPI.readDrafts(kind);
      return new Map([...(await earlierDrafts()), ...(await kept)] as [string, Value][]);
    },
    async read(key) {
      // The disk may have refused it, and has an older one.
      const newest = unconfirmed.get(key);
      if (newest !== undefined) return newest ?? undefined;
      const kept = desktopAPI.readDraft(kind, key);
      const earlier = new Map(await earlierDrafts()).get(key);
      return ((await kept) ?? earlier ?? undefined) as Value | undefined;
    },
    write(changes) {
      for (const [key, value] of changes) unconfirmed.set(key, value);
      // An editor gives its last words while the window closes, and nobody would hear the answer.
      if (window.event?.type === "riziro:closing") saveBeforeClosing(window.event);
      else void send(changes);
    },
    forget(keys) {
      for (const key of keys) unconfirmed.delete(key);
      return desktopAPI.forgetDrafts(kind, keys);
    },
    follow: (take) =>
      desktopAPI.onDraftsChanged((changedKind, changes) => {
        if (changedKind !== kind) return;
        const news = (changes as readonly Change[]).filter(([key]) => !underWay.has(key));
        // A text that the disk has refused must not take the place of a newer one.
        for (const [key] of news) unconfirmed.delete(key);
        if (news.length > 0) take(news);
      }),
  };
}
