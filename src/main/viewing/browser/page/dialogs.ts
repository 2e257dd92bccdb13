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
  /** Whether the person is being asked who may be away. Then the page waits for them however long that takes. */
  readonly isAskedElsewhere: boolean;
  /** Resolves when a question stands before the next page: whether the person leaves this one, or who they are. */
  heldUp(): Promise<void>;
  /** How often the person has chosen to stay in the page. */
  readonly stays: number;
}

export interface Answer extends Pick<BrowserDialogAnswer, "accept" | "promptText" | "login"> {
  /** More than a yes or no, which no page can hear. */
  said?: string;
}

export interface Question {
  dialog: Omit<BrowserDialog, "id" | "responding">;
  /** Hears once what the person says, or that nobody does. */
  answer(given: Answer): void;
}

export interface DialogListener {
  dialog(dialog: BrowserDialog | null): void;
  /** Asks who may not see the page, until the signal says that it is over. Undefined when nobody has answered there. */
  asks(dialog: BrowserDialog, signal: AbortSignal): Promise<Answer | undefined>;
  /** Without an answer nobody was there. */
  answered(dialog: BrowserDialog, given: Answer | undefined): void;
}

interface OpenDialog {
  dialog: BrowserDialog;
  question: Question;
  /** Ends the asking elsewhere. */
  end: AbortController;
  /** Undefined as long as somebody is asked elsewhere. */
  timer?: NodeJS.Timeout | undefined;
}

const PERSON_LIMIT_MS = 300_000;

export function followDialogs(page: WebPage, listener: DialogListener): PageDialogs {
  let open: OpenDialog[] = [];
  let end = Promise.withResolvers<void>();
  let hold = Promise.withResolvers<void>();
  let stays = 0;
  /** The one of a script, which can also end without us. */
  let scriptsId = "";
  const pending = () => open[0]?.dialog ?? null;

  function ask(question: Question): string {
    if (open.length === 0) end = Promise.withResolvers();
    const dialog = { ...question.dialog, id: randomUUID(), responding: false };
    const asked: OpenDialog = { dialog, question, end: new AbortController() };
    open.push(asked);
    void listener.asks(dialog, asked.end.signal).then((given) => {
      if (given) return answer(dialog.id, given);
      if (!asked.end.signal.aborted) asked.timer = setTimeout(() => answer(dialog.id, undefined), PERSON_LIMIT_MS);
    });
    if (["login", "beforeunload"].includes(dialog.type)) {
      hold.resolve();
      hold = Promise.withResolvers();
    }
    listener.dialog(pending());
    return dialog.id;
  }
  function forget(dialogId: string): void {
    const asked = open.find(({ dialog }) => dialog.id === dialogId);
    clearTimeout(asked?.timer);
    open = open.filter((one) => one !== asked);
    asked?.end.abort();
    if (open.length === 0) end.resolve();
    listener.dialog(pending());
  }
  function answer(dialogId: string, given: Answer | undefined): void {
    const asked = open.find(({ dialog }) => dialog.id === dialogId);
    if (!asked) return;
    asked.question.answer(given ?? { accept: false });
    listener.answered(asked.dialog, given);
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
    get isAskedElsewhere() {
      return open.length > 0 && open[0]!.timer === undefined;
    },
    heldUp: () => hold.promise,
    get stays() {
      return stays;
    },
  };
}
