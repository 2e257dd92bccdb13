/** The terminal as it is drawn: its look, its links, and what it does with keys and the clipboard. */
import { FitAddon } from "@xterm/addon-fit";
import { Unicode11Addon } from "@xterm/addon-unicode11";
import { WebLinksAddon } from "@xterm/addon-web-links";
import { WebglAddon } from "@xterm/addon-webgl";
import { Terminal } from "@xterm/xterm";
import "@xterm/xterm/css/xterm.css";
import "./terminal.css";
import { isMac, isWindows } from "../../lib/platform";
import { shortcutOf } from "../../state/keys";
import type { Tone } from "../../state/theme/theme-rules";
import { blinkCursor } from "./blink";
import { terminalThemes } from "./themes";

export interface Emulator {
  readonly terminal: Terminal;
  /** The terminal's size in cells within the container; undefined while that is not shown. */
  fit(): { cols: number; rows: number } | undefined;
  setTone(tone: Tone): void;
  /** A screen reader finds nothing in what is only drawn. */
  setReadAloud(isReadAloud: boolean): void;
  dispose(): void;
}

interface EmulatorPorts {
  container: HTMLElement;
  tone: Tone;
  openLink(address: string): void;
}

const fonts = [
  "ui-monospace",
  "SFMono-Regular",
  "Menlo",
  "Monaco",
  "Consolas",
  '"MesloLGS NF"',
  '"JetBrainsMono Nerd Font"',
  '"FiraCode Nerd Font"',
  "monospace",
].join(", ");

Terminal.strings.promptLabel = "终端";
Terminal.strings.tooMuchOutput = "输出太多，没有全部读出，可以逐行查看";

export function openEmulator({ container, tone, openLink }: EmulatorPorts): Emulator {
  const activate = (event: MouseEvent, address: string) => isLinkPress(event) && openLink(address);
  const hover = (_: MouseEvent, address: string) =>
    (container.title = `${address}\n${isMac() ? "⌘" : "Ctrl"}+点击打开`);
  const leave = () => container.removeAttribute("title");

  const terminal = new Terminal({
    allowProposedApi: true,
    allowTransparency: true,
    cursorBlink: true,
    reflowCursorLine: false,
    fontFamily: fonts,
    fontSize: 13,
    lineHeight: 1.25,
    scrollback: 5000,
    // Programs choose their colours for a dark ground.
    minimumContrastRatio: 4.5,
    theme: terminalThemes[tone],
    linkHandler: { activate, hover, leave },
  });
  const fitting = new FitAddon();
  terminal.loadAddon(fitting);
  terminal.loadAddon(new WebLinksAddon(activate, { hover, leave }));
  terminal.loadAddon(new Unicode11Addon());
  terminal.unicode.activeVersion = "11";
  terminal.attachCustomKeyEventHandler((event) => !usesClipboard(event, terminal));
  terminal.open(container);
  // Tab belongs to the shell too. Who does not see the rest of the window must know a way back to it.
  const { text: keys } = shortcutOf("toggle-terminal");
  if (keys) terminal.textarea!.ariaDescription = `按 ${keys} 离开`;
  container.addEventListener("paste", (event) => pasteInstead(event, terminal), { capture: true });
  const endBlinking = blinkCursor(terminal, container);
  drawWithGraphicsCard(terminal);

  return {
    terminal,
    fit() {
      if (container.clientWidth === 0 || container.clientHeight === 0) return undefined;
      fitting.fit();
      const { cols, rows } = terminal;
      return cols > 0 && rows > 0 ? { cols, rows } : undefined;
    },
    setReadAloud: (isReadAloud) => (terminal.options.screenReaderMode = isReadAloud),
    setTone: (next) => (terminal.options.theme = terminalThemes[next]),
    dispose() {
      endBlinking();
      terminal.dispose();
    },
  };
}

const isLinkPress = (event: MouseEvent) => (isMac() ? event.metaKey : event.ctrlKey);

/** Several times as fast as elements. Without a card, or when the browser takes it away, those draw instead. */
function drawWithGraphicsCard(terminal: Terminal): void {
  try {
    const addon = new WebglAddon();
    addon.onContextLoss(() => addon.dispose());
    terminal.loadAddon(addon);
  } catch (error) {
    console.info("[终端] 不使用显卡绘制:", error);
  }
}

/**
 * Ctrl+C belongs to the shell, so copying has Shift too, as in other terminals. On Windows people are used to the short
 * keys: there Ctrl+C copies as long as something is selected. The browser itself pastes, where it is let.
 */
function usesClipboard(event: KeyboardEvent, terminal: Terminal): boolean {
  if (!event.ctrlKey || event.altKey || event.metaKey || isMac()) return false;
  const key = event.key.toLowerCase();
  const isShort = isWindows() && !event.shiftKey;
  if (key === "v") return event.shiftKey || isShort;
  if (key !== "c" || !(event.shiftKey || (isShort && terminal.hasSelection()))) return false;
  if (event.type === "keydown") {
    event.preventDefault();
    copySelection(terminal);
  }
  return true;
}

/** In place of the terminal's own way, which leaves the text as it is. */
function pasteInstead(event: ClipboardEvent, terminal: Terminal): void {
  event.preventDefault();
  event.stopPropagation();
  pasteText(terminal, event.clipboardData?.getData("text/plain") ?? "");
}

/** Shells hold pasted text back until the person runs it. Keys in it could end the paste, and what follows would run. */
export const pasteText = (terminal: Terminal, text: string) => terminal.paste(text.replace(/[^\P{Cc}\t\r\n]/gu, ""));

export function copySelection(terminal: Terminal): void {
  if (!terminal.hasSelection()) return;
  void navigator.clipboard.writeText(terminal.getSelection());
  terminal.clearSelection();
}
