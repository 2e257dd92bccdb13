/** Before a plugin changes something of the person's, they say yes to it. */
import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";
import { createKeyedQueue } from "@riziro/storage/work";
import { plain } from "../packages/manifest";
import type { PluginPageView } from "../pages/views";
import type { OperationCall } from "./operation";
import { PluginHostError } from "./plugin-host-error";

export interface PersonPorts {
  dialogs: Pick<DesktopRuntime["dialogs"], "showMessage">;
  mainWindow(): DesktopWindow | undefined;
  nameOfWorkspace(id: string): string | undefined;
}

interface Change {
  /** Names one change, so that a page can ask for it again without another question. */
  confirmationId: string;
  /** Completes "「…」想要". */
  deed: string;
  workspaceId?: string;
  /** What the person can allow it for the whole workspace while the page is open. Without it they are asked each time. */
  always?: string;
}

interface Answers {
  allowed: Map<string, string>;
  /** What the person wants to hear no more about, with the workspace. */
  trusted: Set<string>;
  refusals: number;
  lastRefusal: number;
}

/** After so many a page asks nobody any more, until the person clicks in it. */
const MOST_REFUSALS = 3;
const LONGEST_TEXT = 300;

export type Person = ReturnType<typeof createPerson>;

export function createPerson({ dialogs, mainWindow, nameOfWorkspace }: PersonPorts) {
  const answersOf = new WeakMap<PluginPageView, Answers>();
  /** One question of each plugin at a time. */
  const queue = createKeyedQueue();

  function answers(view: PluginPageView): Answers {
    const known = answersOf.get(view) ?? { allowed: new Map(), trusted: new Set(), refusals: 0, lastRefusal: 0 };
    answersOf.set(view, known);
    return known;
  }

  /** Asks them something that they can pass over, by answering undefined. */
  const ask = <Answer>({ plugin, view, signal }: OperationCall, question: () => Promise<Answer | undefined>) =>
    queue.run(plugin.manifest.id, async () => {
      signal.throwIfAborted();
      const known = answers(view);
      if (view.lastClick > known.lastRefusal) known.refusals = 0;
      if (known.refusals >= MOST_REFUSALS) {
        throw new PluginHostError("PLUGIN_PERMISSION_DENIED", "用户已多次拒绝，请等用户再次点击页面后再试");
      }
      const answer = await question();
      known.refusals = answer === undefined ? known.refusals + 1 : 0;
      known.lastRefusal = Date.now();
      return answer;
    });

  return {
    ask,

    /** Resolves when the person allows it. */
    async confirm(call: OperationCall, operation: string, change: Change): Promise<void> {
      const { confirmationId, deed, workspaceId = "", always } = change;
      const { allowed, trusted } = answers(call.view);
      const meant = `${operation} ${call.inputHash}`;
      const lasting = `${operation} ${workspaceId}`;
      const before = allowed.get(confirmationId);
      if (before === meant || trusted.has(lasting)) return;
      if (before) throw new PluginHostError("PLUGIN_INVALID_ARGUMENT", "confirmationId 已用于另一项更改");
      const window = mainWindow();
      if (!window) throw new PluginHostError("PLUGIN_PERMISSION_DENIED", "需要用户确认，但没有打开的窗口");
      const answer = await ask(call, async () => {
        const chosen = await dialogs.showMessage({
          window,
          kind: "info",
          title: "插件请求确认",
          text: [
            `「${call.plugin.manifest.name}」想要${plain(deed).slice(0, LONGEST_TEXT)}`,
            always &&
              `“不再询问”在这个页面关闭之前有效：它可以直接在工作区「${nameOfWorkspace(workspaceId)}」里${always}。`,
          ]
            .filter(Boolean)
            .join("\n\n"),
          buttons: ["取消", "允许", ...(always ? ["允许，不再询问"] : [])],
          defaultButton: 0,
          cancelButton: 0,
        });
        return chosen > 0 ? chosen : undefined;
      });
      if (!answer) throw new PluginHostError("PLUGIN_PERMISSION_DENIED", "用户没有允许这项更改");
      call.signal.throwIfAborted();
      allowed.set(confirmationId, meant);
      if (answer === 2) trusted.add(lasting);
    },
  };
}
