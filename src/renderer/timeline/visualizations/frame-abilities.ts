import { standalone } from "@riziro/shared";

/**
 * Runs in the frame. A frame without rights refuses much
 * that pages are used to: these do it in a way that needs none, so that a page does not break on them.
 */
export const giveFrameAbilities = standalone(function giveFrameAbilities(): void {
  const replace = (target: object, name: string, value: unknown) =>
    Object.defineProperty(target, name, { value, configurable: true, writable: true });

  /** Forgets with the page. */
  class Memory {
    [name: string]: unknown;
    getItem(name: string) {
      return Object.hasOwn(this, name) ? this[name] : null;
    }
    setItem(name: string, value: unknown) {
      this[name] = String(value);
    }
    removeItem(name: string) {
      delete this[name];
    }
    clear() {
      for (const name of Object.keys(this)) delete this[name];
    }
    key(index: number) {
      return Object.keys(this)[index] ?? null;
    }
    get length() {
      return Object.keys(this).length;
    }
  }
  replace(window, "localStorage", new Memory());
  replace(window, "sessionStorage", new Memory());

  replace(navigator, "clipboard", {
    async writeText(text: string) {
      const take = (event: ClipboardEvent) => {
        event.preventDefault();
        event.clipboardData!.setData("text/plain", String(text));
      };
      document.addEventListener("copy", take, { capture: true, once: true });
      const isCopied = document.execCommand("copy");
      document.removeEventListener("copy", take, { capture: true });
      if (!isCopied) throw new DOMException("没有复制：请先点击", "NotAllowedError");
    },
  });

  let pointedAt = 0;
  document.addEventListener("pointerdown", ({ clientY }) => (pointedAt = clientY), true);
  replace(window, "alert", (message: unknown = "") => {
    const dialog = document.body.appendChild(document.createElement("dialog"));
    dialog.textContent = String(message);
    const button = dialog.appendChild(document.createElement("button"));
    button.textContent = "好";
    button.style.cssText = "display:block;margin:8px 0 0 auto;padding:2px 12px";
    const style = "margin:0 auto;padding:12px 16px;border:1px solid var(--border);border-radius:var(--radius)";
    dialog.style.cssText = `${style};background:var(--popover);color:var(--foreground);white-space:pre-wrap`;
    dialog.addEventListener("click", () => dialog.remove());
    dialog.addEventListener("close", () => dialog.remove());
    dialog.showModal();
    // The middle of a high page can be out of sight.
    dialog.style.top = `${Math.max(8, Math.min(pointedAt, innerHeight - dialog.offsetHeight - 8))}px`;
  });
  replace(window, "confirm", () => true);
  replace(window, "prompt", (_: unknown, otherwise = null) => otherwise);

  // Such a frame sends no form, and does not even tell the page that it should.
  document.addEventListener("click", (event) => {
    const pressed = event.target instanceof Element && event.target.closest("button, input");
    const isButton = pressed instanceof HTMLButtonElement || pressed instanceof HTMLInputElement;
    if (!isButton || !pressed.form || !["submit", "image"].includes(pressed.type) || event.defaultPrevented) return;
    event.preventDefault();
    if (!pressed.form.noValidate && !pressed.form.reportValidity()) return;
    pressed.form.dispatchEvent(new SubmitEvent("submit", { bubbles: true, cancelable: true, submitter: pressed }));
  });

  /** The frame is as high as its page. One that is as high as its frame would grow and grow. */
  function settle(style: CSSStyleDeclaration) {
    for (const name of ["height", "min-height", "max-height"]) {
      const value = style.getPropertyValue(name);
      const settled = value.replace(/([\d.]+)[dsl]?vh\b/g, (_, share: string) => `${Number(share) * 6}px`);
      if (settled !== value) style.setProperty(name, settled, style.getPropertyPriority(name));
    }
  }
  function settleAll(rules: CSSRuleList) {
    for (const rule of rules) {
      if ("style" in rule) settle(rule.style as CSSStyleDeclaration);
      if ("cssRules" in rule) settleAll(rule.cssRules as CSSRuleList);
    }
  }
  document.addEventListener("DOMContentLoaded", () => {
    for (const { cssRules } of document.styleSheets) settleAll(cssRules);
    for (const { style } of document.querySelectorAll<HTMLElement>("[style*='vh']")) settle(style);
  });
});
