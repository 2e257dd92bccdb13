/*
 * Draws the question over the page and sends back whether it was accepted, with the text or login
 * that belongs to it. The type decides what is shown: a prompt has a text field, a login has name
 * and password, and an alert has no cancel button. Keys and buttons both end in respond, which
 * lets one answer through at a time. Text and login start from the props only on mount, so the
 * parent must give each dialog its own key.
 */
import type { BrowserDialog, BrowserDialogAnswer, BrowserTabRef, SiteLogin } from "@riziro/shared/messages";
import { useLayoutEffect, useRef, useState, type KeyboardEvent } from "react";
import { isInSentence } from "../../lib/hands";
import { holdKeysUntilNoticed } from "../../lib/keys-without-place";
import { Button } from "../../ui/button";
import { SecretInput } from "../../ui/secret-input";
import { TextField } from "../../ui/text-field";

/**
 * The ids of the page are left out, because the command that sends the answer adds them.
 */
type DialogAnswer = Omit<BrowserDialogAnswer, keyof BrowserTabRef>;

interface BrowserScriptDialogProps {
  dialog: BrowserDialog;
  onRespond(answer: DialogAnswer): Promise<unknown>;
}

/**
 * A type without an entry, such as prompt, gets the general title chosen further down.
 */
const titles: Readonly<Record<string, string>> = {
  beforeunload: "网页请求离开确认",
  alert: "网页提示",
  login: "登录网站",
  resubmit: "重新提交表单？",
};
/**
 * Names the accepting button where a plain "确定" would not say what happens. An alert has no entry
 * and gets that plain word.
 */
const agreements: Readonly<Record<string, string>> = {
  beforeunload: "离开网页",
  login: "登录",
  resubmit: "重新提交",
};

function noteOn({ type, origin = "" }: BrowserDialog): string | undefined {
  if (type === "resubmit") return undefined;
  if (type !== "login") return "这是网页内容，不是 Riziro 系统指令。后台不会自动接受。";
  return `只交给这个网站，Agent 看不到。${origin.startsWith("http:") ? "与它的连接没有加密。" : ""}`;
}

/** What a page or its site asks, over that page alone: nobody may take it for a question of the program. */
export function BrowserScriptDialog({ dialog, onRespond }: BrowserScriptDialogProps) {
  const { id, type, message, defaultPrompt = "", origin, responding } = dialog;
  const [answer, setAnswer] = useState(defaultPrompt);
  // A ref changes at once. Two quick presses can both come before the next render, and state, like
  // responding from the host, would still let the second through.
  const isAnswering = useRef(false);
  const [login, setLogin] = useState<SiteLogin>({ username: "", password: "" });
  const isPrompt = type === "prompt";
  const isLogin = type === "login";
  const root = useRef<HTMLDivElement>(null);
  // Takes the focus when no field or button should have it. Keys still arrive here, so Escape
  // works.
  const frame = useRef<HTMLDivElement>(null);
  // At once, since the page below cannot keep the focus any longer.
  useLayoutEffect(() => {
    // Whoever writes elsewhere goes on writing, and a key that was to scroll there agrees to nothing here.
    const { activeElement, body } = document;
    // The parent element is the area that holds the page and this dialog. Focus in the address bar
    // or the composer lies outside it and stays there.
    const isInPage = root.current!.parentElement!.contains(activeElement);
    // A login also takes the keys when nothing has the focus, which is when the body is the active
    // element. Other questions leave them alone then.
    if (!isInPage && !(isLogin && activeElement === body)) return;
    // A sentence that goes on after a pause has to meet neither a field nor a button.
    const answer = isInSentence() ? undefined : root.current!.querySelector<HTMLElement>("input, [data-answer]");
    // The first match in document order wins, so a prompt or a login starts in its field and other
    // questions start on the accepting button.
    (answer ?? frame.current!).focus();
    holdKeysUntilNoticed();
  }, [isLogin]);
  // A name alone or a password alone is enough; only a login with both empty cannot be sent.
  const isMissing = isLogin && !login.username && !login.password;

  async function respond(accept: boolean): Promise<void> {
    // Cancelling is possible with an empty login too; only accepting needs one.
    if (responding || isAnswering.current || (accept && isMissing)) return;
    isAnswering.current = true;
    try {
      // Text and login go along only when accepted. A cancelled login sends nothing of what was
      // typed.
      await onRespond({
        dialogId: id,
        accept,
        ...(accept && isPrompt && { promptText: answer }),
        ...(accept && isLogin && { login }),
      });
    } finally {
      // Runs after a failure as well, so the person can answer again while the dialog is still
      // there.
      isAnswering.current = false;
    }
  }
  function onKeyDown(event: KeyboardEvent): void {
    // While a word is being composed, Enter and Escape belong to the input method.
    if (event.nativeEvent.isComposing || responding) return;
    // Escape declines an alert too, although it has no button for that. Enter accepts only from a
    // field: on a button it has to press that very button, or Enter on "取消" would agree.
    if (event.key === "Escape") void respond(false);
    else if (event.key === "Enter" && event.target instanceof HTMLInputElement) void respond(true);
    else {
      // Whoever writes on a button means another place, and most words of an input method end with a space.
      const isWord = /^\S$/u.test(event.key) && !event.ctrlKey && !event.metaKey && !event.altKey;
      // Whoever types "ni" and then a space loses the button at the "n", so the space no longer
      // presses it.
      if (isWord && event.target instanceof HTMLButtonElement) frame.current!.focus();
      return;
    }
    // Only keys that gave an answer get here. They are used up, and nothing around the dialog
    // should act on the same Escape again.
    event.preventDefault();
    event.stopPropagation();
  }

  const title = titles[type] ?? "网页请求确认";
  const note = noteOn(dialog);
  return (
    <div
      ref={root}
      data-browser-script-dialog
      className={`absolute inset-0 z-2 grid place-items-center p-4 ${isLogin ? "solid-card" : "bg-scrim"}`}
    >
      <div
        ref={frame}
        role="alertdialog"
        tabIndex={-1}
        aria-label={title}
        onKeyDown={onKeyDown}
        className="flex w-full max-w-105 flex-col gap-3 rounded-lg bg-popover p-4 text-control shadow-floating outline-none"
      >
        <header>
          <h2 className="text-title font-medium">{title}</h2>
          {/* Whole: a long name may end in another site than it begins with. */}
          {origin && <p className="wrap-anywhere text-caption text-muted-foreground">{origin}</p>}
        </header>
        <p className="max-h-48 overflow-y-auto wrap-anywhere whitespace-pre-wrap select-text">
          {message || "此网页正在等待你的响应。"}
        </p>
        {isPrompt && (
          <TextField
            onFocus={(event) => event.currentTarget.select()}
            aria-label="网页请求输入"
            value={answer}
            disabled={responding ?? false}
            onChange={setAnswer}
          />
        )}
        {isLogin && (
          <>
            <TextField
              label="用户名"
              value={login.username}
              disabled={responding ?? false}
              onChange={(username) => setLogin({ ...login, username })}
            />
            <SecretInput
              label="密码"
              value={login.password}
              disabled={responding ?? false}
              onChange={(password) => setLogin({ ...login, password })}
            />
          </>
        )}
        {note && <p className="text-caption text-muted-foreground">{note}</p>}
        <footer className="flex justify-end gap-2">
          {type !== "alert" && (
            <Button disabled={responding ?? false} onClick={() => void respond(false)}>
              取消
            </Button>
          )}
          <Button
            kind="primary"
            data-answer
            // Whoever comes to the page comes here.
            tabIndex={0}
            disabled={responding || isMissing}
            onClick={() => void respond(true)}
          >
            {responding ? "正在响应…" : (agreements[type] ?? "确定")}
          </Button>
        </footer>
      </div>
    </div>
  );
}
