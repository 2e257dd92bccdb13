/*
 * Hands out random tickets, each tied to a callback that receives the WebSocket opened with it. A
 * ticket works repeatedly until it is ended, and a newer socket replaces the one before.
 */
import { randomBytes } from "node:crypto";
import type { WebSocket } from "ws";
import { isSameSecret } from "../../network/same-secret";
import type { PageServer } from "./contract";

/** Who may show what over a WebSocket of its own. */
export function createViewTickets() {
  const views = new Map<string, (socket: WebSocket) => void>();

  const admit: PageServer["admitView"] = (connect) => {
    const ticket = randomBytes(32).toString("hex");
    let current: WebSocket | undefined;
    views.set(ticket, (socket) => {
      current?.close();
      current = socket;
      connect(socket);
    });
    return {
      ticket,
      end() {
        // Removed first, so no new socket can follow the closed one.
        views.delete(ticket);
        current?.close();
      },
    };
  };

  return {
    admit,
    connectionFor: (ticket: string) => [...views].find(([known]) => isSameSecret(ticket, known))?.[1],
  };
}
