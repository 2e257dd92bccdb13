/** The Core on this machine as a target. While there is one it has this desktop's own data, and stands under "local". */
import { messageOf } from "@riziro/shared";
import { isRefusal } from "../chat-requests";
import type { CoreConnection } from "../connection";
import type { CoreClient } from "../selection";
import type { CoreProgram } from "./program";

/** Whoever is told to end says at once that it will. */
const FAREWELL_MS = 10_000;

interface LocalLinkPorts {
  program: CoreProgram;
  connect(): Promise<void>;
  connection(): CoreConnection | undefined;
}

export function createLocalLink({ program, connect, connection }: LocalLinkPorts) {
  /** As soon as it has answered. */
  let coreId = "";

  async function connectWhenThere(): Promise<void> {
    const found = await program.appears();
    if (!found) return;
    coreId = found.coreId;
    await connect();
  }

  return {
    coreId: () => coreId,
    follow: () => connectWhenThere().catch((error: unknown) => console.warn("[Core] 本机内核暂时连不上:", error)),
    async reach(connection: CoreConnection): Promise<void> {
      const found = await program.appears();
      if (!found) throw new Error("这台电脑上的内核已经结束");
      await connection.open(found.way);
    },
    /** While it answers. */
    client(): CoreClient | undefined {
      const open = connection();
      return open?.isOpen ? open : undefined;
    },
    async end(): Promise<void> {
      const call = { route: "operation", id: "lifecycle", body: { operation: "end" }, timeoutMs: FAREWELL_MS } as const;
      try {
        const open = connection();
        if (!open) throw new Error("这台电脑上的内核没有回答");
        await open.ask(call);
      } catch (error) {
        if (isRefusal(error)) throw error;
        console.warn("[Core] 本机内核没有回答:", messageOf(error));
        program.endByForce();
      }
      await program.hasEnded();
    },
  };
}
