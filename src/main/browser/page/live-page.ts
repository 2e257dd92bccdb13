/** A page of the web while it lives, and what of it the tab follows. */
import type { DevToolsSession, WebPage } from "@riziro/desktop";
import { within } from "./limits";

export const COMMAND_LIMIT_MS = 15_000;

/** The commands of a page, each under a limit. */
export type PageCommands = Pick<DevToolsSession, "send">;

export interface LivePage {
  readonly web: WebPage;
  readonly mainFrameId: string;
  commands(signal?: AbortSignal, ms?: number): PageCommands;
  /** Resolves when the page has begun to show the address; the rest of it may still be loading. */
  load(address: string, signal?: AbortSignal): Promise<void>;
}

export interface PageListener {
  /** Address, title or history are others now. */
  moved(isNewDocument: boolean): void;
  loading(isLoading: boolean): void;
}

export async function createLivePage(web: WebPage, listener: PageListener): Promise<LivePage> {
  const { frameTree } = await web.devtools.send("Page.getFrameTree");
  const mainFrameId = frameTree.frame.id;

  web.onEvent((event) => {
    switch (event.name) {
      case "Page.frameNavigated":
        if (event.payload.frame.id === mainFrameId) listener.moved(true);
        return;
      case "Page.navigatedWithinDocument":
        if (event.payload.frameId === mainFrameId) listener.moved(false);
        return;
      case "Page.frameStartedLoading":
      case "Page.frameStoppedLoading":
        if (event.payload.frameId === mainFrameId) listener.loading(event.name === "Page.frameStartedLoading");
    }
  });

  const commands = (signal?: AbortSignal, ms = COMMAND_LIMIT_MS): PageCommands => ({
    send: (name, ...parameters) => within(web.devtools.send(name, ...parameters), { step: name, ms, signal }),
  });

  return {
    web,
    mainFrameId,
    commands,
    async load(address, signal) {
      const { errorText } = await commands(signal, COMMAND_LIMIT_MS + 3000).send("Page.navigate", { url: address });
      if (errorText && errorText !== "net::ERR_ABORTED") throw new Error(`页面导航失败：${errorText}`);
    },
  };
}
