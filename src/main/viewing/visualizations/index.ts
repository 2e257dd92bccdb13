/**
 * Agents answer with charts and small pages of their own making, which stay with the session. Each turn keeps the
 * revision that it has drawn. The exported file is made out of the same parts as what the window shows
 * (`shared/charts`, `shared/visualization-pages`).
 */
import { stat } from "node:fs/promises";
import { basename, join } from "node:path";
import type { AgentTool } from "@riziro/agent-core/contract";
import type { DesktopRuntime, DesktopWindow, PageMessages, PageSchemes } from "@riziro/desktop";
import { atomicWriteFile, isWithin, realpath, writtenPath } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import { VISUALIZATION_LIMITS } from "@riziro/shared/limits";
import type { ShownVisualization, VisualizationContent, VisualizationRecord } from "@riziro/shared/messages";
import { assertSafePathSegment } from "@riziro/shared/paths";
import { PAGE_POLICY } from "@riziro/shared/visualization-pages";
import type { SessionRewind, StoredAgentSession } from "../../workplace/sessions";
import { refuse, requiredText } from "./checks/fields";
import framePage from "./frame-page.html?raw";
import { openVisualizationStore, type History } from "./store";
import { readBoundedTextFile } from "./store/files";
import { createVisualizationTools } from "./tools";

interface Turn {
  sessionId: string;
  cwd: string;
}

interface VisualizationsPorts {
  /** Holds a folder for each session. */
  folder: string;
  homeDir: string;
  schemes: PageSchemes;
  dialogs: Pick<DesktopRuntime["dialogs"], "saveFile">;
  getSession(id: string): Pick<StoredAgentSession, "workspaceId"> | undefined;
  hasWorkspace(id: string): boolean;
  /** Folders from which its agent may take pages. */
  foldersInReach(sessionId: string): string[];
  safetyCheck(): Promise<(real: string) => boolean>;
  /** How the session's running turn stands. */
  turnOf(sessionId: string): { isStopping: boolean; isPlanning: boolean } | undefined;
  changed(record: VisualizationRecord): void;
}

interface SavedVisualization {
  content: VisualizationContent;
  state: Record<string, unknown>;
  theme?: unknown;
}

export function createVisualizations(ports: VisualizationsPorts) {
  const { folder, homeDir, schemes, dialogs } = ports;
  const storeOf = (sessionId: string) =>
    openVisualizationStore(join(folder, assertSafePathSegment(sessionId, "sessionId")), sessionId);

  function storeForPage(sessionId: unknown) {
    const session = ports.getSession(requiredText(sessionId, 256, "会话 id"));
    if (!session) refuse("Agent会话不存在");
    if (!session.workspaceId || !ports.hasWorkspace(session.workspaceId)) refuse("会话工作区不存在");
    return storeOf(sessionId as string);
  }
  const asked = (input: unknown) => {
    const request = isRecord(input) ? input : refuse("可视化请求参数非法");
    return { ...request, store: storeForPage(request.sessionId) } as Record<string, unknown> & {
      store: ReturnType<typeof storeOf>;
    };
  };

  /** A link may lead out of a folder that the agent may read. */
  async function readPage(path: string, { sessionId, cwd }: Turn): Promise<string> {
    const real = await realpath(writtenPath(cwd, path)).catch(() => refuse(`找不到文件：${path}`));
    const isSafe = await ports.safetyCheck();
    for (const root of [cwd, ...ports.foldersInReach(sessionId)]) {
      const realRoot = await realpath(root).catch(() => undefined);
      if (!realRoot || !isWithin(realRoot, real)) continue;
      if (!(await stat(realRoot)).isDirectory()) refuse("可视化授权根必须是目录");
      if (isSafe(real)) return readBoundedTextFile(real, VISUALIZATION_LIMITS.maxHtmlBytes);
    }
    return refuse("可视化文件未获授权，符号链接不可越界");
  }

  const framed = (content: VisualizationContent): ShownVisualization => ({
    ...content,
    frameUrl: schemes.addressOf("riziro-visualization", "", content.record.id),
  });

  /** As a page of its own, where the person wants it. Answers its name, or null when they have chosen no place. */
  async function save({ content, state, theme }: SavedVisualization, window: DesktopWindow): Promise<string | null> {
    const path = await dialogs.saveFile({
      window,
      title: "导出可视化",
      filters: [{ name: "HTML", extensions: ["html"] }],
      suggestedPath: join(homeDir, `${fileNameFrom(content.record.title)}.html`),
    });
    if (!path) return null;
    const { buildVisualizationHtmlDocument } = await import("./export-document");
    const document = await buildVisualizationHtmlDocument(content, state, isRecord(theme) ? theme : undefined);
    await atomicWriteFile(path, document, 0o644);
    return basename(path);
  }

  return {
    framed,
    save,
    toolsFor(turn: Turn): AgentTool[] {
      const { sessionId } = turn;
      return createVisualizationTools({
        store: storeOf(sessionId),
        readPage: (path) => readPage(path, turn),
        assertCanPresent() {
          const state = ports.turnOf(sessionId);
          if (!state || state.isStopping) refuse("本轮已取消，不能公布可视化");
          if (state.isPlanning) refuse("计划模式不能公布可视化；请先完成计划审批");
        },
        changed: ports.changed,
      });
    },

    pathOf: (sessionId: string) => join(folder, assertSafePathSegment(sessionId, "sessionId")),

    passOn: (from: string, to: string, history: History) => storeOf(from).passOn(storeOf(to), history),

    /** The conversation was cut, or has got back what was cut: a chart is again what the agent knows of. */
    async followHistory({ sessionId, conversation }: SessionRewind): Promise<void> {
      if (!conversation) return;
      const { callIds, cutAt: until = Date.now() } = conversation;
      const changed = await storeOf(sessionId).follow({ callIds, until });
      changed.forEach(ports.changed);
    },

    registerHandlers(messages: PageMessages): void {
      // An origin of its own, on which there is nothing but this page.
      schemes.serve("riziro-visualization", ({ path }) =>
        path === ""
          ? {
              status: 200,
              headers: {
                "content-type": "text/html; charset=utf-8",
                "content-security-policy": `${PAGE_POLICY}; sandbox allow-scripts`,
              },
              body: framePage,
            }
          : { status: 404 },
      );
      messages.handle("visualization:list", (_, sessionId) => storeForPage(sessionId).list());
      messages.handle("visualization:read", async (_, input) => {
        const { store, id, revision } = asked(input);
        return framed(await store.read(id, revision));
      });
      messages.handle("visualization:view-state", (_, input) => {
        const { store, id, revision } = asked(input);
        return store.readViewState(id, revision);
      });
      messages.handle("visualization:save-view-state", (_, input) => {
        const { store, id, revision, state } = asked(input);
        if (!isRecord(state)) refuse("可视化状态参数非法");
        return store.saveViewState(id, revision, state);
      });
      messages.handle("visualization:export", async ({ window }, input) => {
        const { store, id, revision, theme } = asked(input);
        const content = await store.read(id, requiredText(revision, 200, "revision"));
        return save({ content, state: await store.readViewState(id, revision), theme }, window);
      });
    },
  };
}

/** Without the signs that some system refuses in a name. */
const fileNameFrom = (title: string) =>
  title
    .replace(/[\p{Cc}\s<>:"/\\|?*]+/gu, " ")
    .trim()
    .slice(0, 80)
    .replace(/[. ]+$/, "") || "可视化";
