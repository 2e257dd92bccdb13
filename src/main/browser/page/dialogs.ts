/** A page that shows a dialog stands still until somebody answers it. Only the person does. */
import { randomUUID } from "node:crypto";
import type { WebPage } from "@riziro/desktop";
import type { BrowserDialog, BrowserDialogAnswer } from "@riziro/shared/messages";

export interface PageDialogs {
  readonly pending: BrowserDialog | null;
  respond(answer: Pick<BrowserDialogAnswer, "dialogId" | "accept" | "promptText">): void;
  /** As if the person had closed it. */
  cancel(): void;
  /** Resolves when none is pending. */
  settled(): Promise<void>;
}

/**
 * Five minutes; after that the dialog is cancelled so that the page can go on.
 */
const PERSON_LIMIT_MS = 300_000;

export function followDialogs(page: WebPage, changed: (dialog: BrowserDialog | null) => void): PageDialogs {
  let pending: BrowserDialog | null = null;
  let timer: NodeJS.Timeout | undefined;
  let end = Promise.withResolvers<void>();

  // The one way out for a pending dialog. An answer settles at once, and the browser's closing
  // event then finds nothing pending, so the listener hears null only once.
  function settle(): void {
    if (!pending) return;
    clearTimeout(timer);
    pending = null;
    end.resolve();
    changed(null);
  }
  function answer(accept: boolean, promptText?: string): void {
    page.devtools.tell("Page.handleJavaScriptDialog", { accept, ...(promptText !== undefined && { promptText }) });
    settle();
  }
  // An alert can only be acknowledged, so cancelling accepts it; other types are declined.
  const cancel = () => {
    if (pending) answer(pending.type === "alert");
  };

  page.onEvent(({ name, payload }) => {
    if (name === "Page.javascriptDialogClosed") return settle();
    if (name !== "Page.javascriptDialogOpening") return;
    const { type, message, defaultPrompt = "", url } = payload;
    pending = {
      id: randomUUID(),
      type,
      message: message.slice(0, 8000),
      responding: false,
      defaultPrompt: defaultPrompt.slice(0, 10_000),
      origin: URL.parse(url)?.origin ?? url,
    };
    // Each dialog needs a fresh promise: the last one is already resolved and would let waiters
    // through at once.
    end = Promise.withResolvers();
    timer = setTimeout(cancel, PERSON_LIMIT_MS);
    changed(pending);
  });
  // A page that closes answers no more, so whoever waits in settled is released here.
  page.onClosed(settle);

  return {
    get pending() {
      return pending;
    },
    respond({ dialogId, accept, promptText = "" }) {
      // Also throws when nothing is pending, so a late answer cannot hit a newer dialog.
      if (pending?.id !== dialogId) throw new Error("网页对话框已失效，请重新查看页面。");
      // Text goes along only for a prompt, cut to 10,000 characters; an alert is accepted even
      // when accept is false.
      answer(accept || pending.type === "alert", pending.type === "prompt" ? promptText.slice(0, 10_000) : undefined);
    },
    cancel,
    settled: async () => (pending ? end.promise : undefined),
  };
}
