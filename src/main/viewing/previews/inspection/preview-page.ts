/** The hidden page that draws files for agents, one after the other. It is there while it is needed. */
import type { DesktopRuntime, HiddenPage, PageMessages } from "@riziro/desktop";
import { createKeyedQueue } from "@riziro/storage/work";
import type { AgentPreviewResult, AgentPreviewTask } from "@riziro/shared/messages";
import { InspectionError } from "./inspection-error";

const VIEW = { width: 1280, height: 900 };
/** Models take no larger pictures, and small print needs every dot of them. */
const PICTURE_EDGE = 1568;
const QUALITY = 85;

const LOAD_LIMIT_MS = 30_000;
/** A long document has eighty pages to draw. */
const TASK_LIMIT_MS = 120_000;
const IDLE_MS = 60_000;

const failed = (message: string) => new InspectionError("renderer_failed", message, true);
const closedError = () => failed("Agent 预览 renderer 已关闭");

interface Pending {
  readonly id: string;
  readonly page: HiddenPage;
  resolve(result: AgentPreviewResult): void;
  reject(error: Error): void;
}

export function createPreviewPage({ hiddenPages, schemes }: Pick<DesktopRuntime, "hiddenPages" | "schemes">) {
  const queue = createKeyedQueue();
  let opened: Promise<HiddenPage> | undefined;
  /** The page draws one thing at a time. */
  let pending: Pending | undefined;
  let idle: NodeJS.Timeout | undefined;

  /** A page may say that it is ready before the call that opened it has come back. */
  const readiness = new WeakMap<HiddenPage, PromiseWithResolvers<void>>();
  function readinessOf(page: HiddenPage): PromiseWithResolvers<void> {
    const known = readiness.get(page) ?? Promise.withResolvers<void>();
    readiness.set(page, known);
    return known;
  }

  async function openPage(): Promise<HiddenPage> {
    const page = await hiddenPages.open({
      content: { address: `${schemes.addressOf("app", "")}?window=agent-preview` },
      view: { ...VIEW, scale: PICTURE_EDGE / VIEW.width },
    });
    page.onClosed(() => {
      readinessOf(page).reject(closedError());
      if (pending?.page === page) pending.reject(closedError());
    });
    return page;
  }

  /** A page that is still opening is closed as soon as it is there. */
  function close(): void {
    opened?.then(
      (page) => page.close(),
      () => {},
    );
    opened = undefined;
  }

  async function readyPage(): Promise<HiddenPage> {
    if ((await opened?.catch(() => undefined))?.isClosed !== false) opened = openPage();
    const page = await opened!;
    await readinessOf(page).promise;
    return page;
  }

  async function draw(task: Omit<AgentPreviewTask, "id">): Promise<AgentPreviewResult> {
    clearTimeout(idle);
    try {
      const page = await within(LOAD_LIMIT_MS, "Agent 预览 renderer 加载超时", readyPage());
      const id = crypto.randomUUID();
      const drawn = new Promise<AgentPreviewResult>((resolve, reject) => (pending = { id, page, resolve, reject }));
      page.send("agent-preview:render", { ...task, id });
      return await within(TASK_LIMIT_MS, "Agent 预览 renderer 渲染超时", drawn);
    } finally {
      pending = undefined;
      idle = setTimeout(close, IDLE_MS).unref();
    }
  }

  /** What takes too long may hang for ever, and the next file gets a page that does not. */
  async function within<Value>(limitMs: number, message: string, work: Promise<Value>): Promise<Value> {
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<never>((_, reject) => {
      timer = setTimeout(() => {
        reject(failed(message));
        close();
      }, limitMs);
    });
    return Promise.race([work, late]).finally(() => clearTimeout(timer));
  }

  const pendingOf = (page: HiddenPage, id: string) =>
    pending?.page === page && pending.id === id ? pending : undefined;

  return {
    /** Fails with an `InspectionError`. */
    render: (task: Omit<AgentPreviewTask, "id">) => queue.run("page", () => draw(task)),

    registerHandlers(messages: PageMessages): void {
      messages.onNotice("agent-preview:ready", ({ page }) => readinessOf(page).resolve());
      messages.handle("agent-preview:capture", async ({ page }, id) => {
        if (!pendingOf(page, id)) throw failed("无效的 Agent 预览截图请求");
        const picture = await page.capture({ format: "jpeg", quality: QUALITY });
        return { data: Buffer.from(picture).toString("base64"), mediaType: "image/jpeg" };
      });
      messages.onNotice("agent-preview:result", ({ page }, id, result) => pendingOf(page, id)?.resolve(result));
      messages.onNotice("agent-preview:error", ({ page }, id, { code, message }) => {
        const refusal = code && new InspectionError(code, message || "页码超出范围");
        pendingOf(page, id)?.reject(refusal || failed(message || "Agent 预览渲染失败"));
      });
    },
  };
}
