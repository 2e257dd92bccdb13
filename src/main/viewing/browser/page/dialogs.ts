/**
 * What a page asks: its script, which stands still until somebody answers, or its site, which gives no page before it
 * knows who is there. Only the person answers.
 */
import { randomUUID } from "node:crypto";
import type { WebPage } from "@riziro/desktop";
import type { BrowserDialog, BrowserDialogAnswer } from "@riziro/shared/messages";
import { followLogins } from "./logins";

export interface PageDialogs {
  /** The one that the person sees. */
  readonly pending: BrowserDialog | null;
  ask(question: Question): string;
  respond(answer: Pick<BrowserDialogAnswer, "dialogId"> & Answer): void;
  /** As if the person had closed them. */
  cancel(): void;
  /** Resolves when none is pending. */
  settled(): Promise<void>;
  /** Resolves when a question stands before the next page: whether the person leaves this one, or who they are. */
  heldUp(): Promise<void>;
  /** How often the person has chosen to stay in the page. */
  readonly stays: number;
}

export type Answer = Pick<BrowserDialogAnswer, "accept" | "promptText" | "login">;

export interface Question {
  dialog: Omit<BrowserDialog, "id" | "responding">;
  /** Hears once what the person says, or that nobody does. */
  answer(given: Answer): void;
}

const PERSON_LIMIT_MS = 300_000;

export function followDialogs(page: WebPage, changed: (dialog: BrowserDialog | null) => void): PageDialogs {
  let open: { dialog: BrowserDialog; question: Question; timer: NodeJS.Timeout }[] = [];
  let end = Promise.withResolvers<void>();
  let hold = Promise.withResolvers<void>();
  let stays = 0;
  /** The one of a script, which can also end without us. */
  let scriptsId = "";
  const pending = () => open[0]?.dialog ?? null;

  function ask(question: Question): string {
    if (open.length === 0) end = Promise.withResolvers();
    const dialog = { ...question.dialog, id: randomUUID(), responding: false };
    const timer = setTimeout(() => answer(dialog.id, { accept: false }), PERSON_LIMIT_MS);
    open.push({ dialog, question, timer });
    if (["login", "beforeunload"].includes(dialog.type)) {
      hold.resolve();
      hold = Promise.withResolvers();
    }
    changed(pending());
    return dialog.id;
  }
  function forget(dialogId: string): void {
    clearTimeout(open.find(({ dialog }) => dialog.id === dialogId)?.timer);
    open = open.filter(({ dialog }) => dialog.id !== dialogId);
    if (open.length === 0) end.resolve();
    changed(pending());
  }
  function answer(dialogId: string, given: Answer): void {
    open.find(({ dialog }) => dialog.id === dialogId)?.question.answer(given);
    forget(dialogId);
  }
  const forgetAll = () => open.forEach(({ dialog }) => forget(dialog.id));

  page.onEvent(({ name, payload }) => {
    if (name === "Page.javascriptDialogClosed") forget(scriptsId);
    if (name !== "Page.javascriptDialogOpening") return;
    const { type, message, defaultPrompt = "", url } = payload;
    scriptsId = ask({
      dialog: {
        type,
        message: message.slice(0, 8000),
        defaultPrompt: defaultPrompt.slice(0, 10_000),
        origin: URL.parse(url)?.origin ?? url,
      },
      answer({ accept, promptText = "" }) {
        if (type === "beforeunload" && !accept) stays += 1;
        page.devtools.tell("Page.handleJavaScriptDialog", {
          accept: accept || type === "alert",
          ...(accept && type === "prompt" && { promptText: promptText.slice(0, 10_000) }),
        });
      },
    });
  });
  followLogins(page, ask);
  page.onClosed(forgetAll);

  return {
    get pending() {
      return pending();
    },
    ask,
    respond({ dialogId, ...given }) {
      if (pending()?.id !== dialogId) throw new Error("网页对话框已失效，请重新查看页面。");
      answer(dialogId, given);
    },
    cancel: () => open.forEach(({ dialog }) => answer(dialog.id, { accept: false })),
    settled: async () => (pending() ? end.promise : undefined),
    heldUp: () => hold.promise,
    get stays() {
      return stays;
    },
  };
}
