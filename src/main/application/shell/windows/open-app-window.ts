import type { DesktopRuntime, DesktopWindow, WindowOptions } from "@riziro/desktop";
import { shortened } from "@riziro/shared";
import { recordDiagnostics, type DiagnosticsOptions } from "./diagnostics";

const SYSTEM_SCHEMES = ["http:", "https:", "mailto:"];
const LONGEST_SHOWN = 300;

export type OpenAppWindow = (options: Omit<WindowOptions, "address"> & { query?: string }) => Promise<DesktopWindow>;

interface OpenAppWindowPorts {
  desktop: DesktopRuntime;
  isPackaged: boolean;
  diagnostics: DiagnosticsOptions | undefined;
  onOpened(window: DesktopWindow): void;
}

/** Every window with the app page is opened here, so that all are guarded and heard alike. */
export function createOpenAppWindow({ desktop, isPackaged, diagnostics, onOpened }: OpenAppWindowPorts): OpenAppWindow {
  return async ({ query = "", ...options }) => {
    const address = desktop.schemes.addressOf("app", "") + query;
    const window = await desktop.windows.open({ ...options, address });
    onOpened(window);
    openLinksInSystem(window, desktop);
    logPage(window, isPackaged);
    if (diagnostics && !isPackaged) recordDiagnostics(window, diagnostics);
    return window;
  };
}

/** A page of ours never leaves its address: links to the web open in the system's browser, all others are dropped. */
export function openLinksInSystem(
  window: DesktopWindow,
  { dialogs, system }: Pick<DesktopRuntime, "dialogs" | "system">,
): void {
  const isForSystem = (address: string) => URL.canParse(address) && SYSTEM_SCHEMES.includes(new URL(address).protocol);
  const open = (address: string) =>
    system.openExternal(address).catch((error: unknown) => console.warn("[窗口] 无法打开外部链接:", error));
  let isAsking = false;

  window.on("navigation-refused", (address) => void (isForSystem(address) && open(address)));
  // A previewed page has read the files beside it, and could send them away in the address of a link.
  window.on("framed-link", async (address) => {
    if (isAsking || !isForSystem(address)) return;
    isAsking = true;
    const text = shortened(address, LONGEST_SHOWN, `…（共 ${address.length} 个字符）`);
    const question = { kind: "info", title: "打开这个外部链接？", text, buttons: ["打开", "取消"] } as const;
    const answer = await dialogs.showMessage({ window, ...question }).finally(() => (isAsking = false));
    if (answer === 0) await open(address);
  });
}

/** What goes wrong in a page stands in the host's log too; in development all that the page says. */
function logPage(window: DesktopWindow, isPackaged: boolean): void {
  window.on("crashed", (reason) => console.error(`[renderer:process-gone] reason=${reason}`));
  window.on("console", ({ level, text, source, line }) => {
    if (isPackaged && level !== "error") return;
    const write = level === "error" ? console.error : console.info;
    write(`[renderer:${level}] ${source}:${line} ${text}`);
  });
}
