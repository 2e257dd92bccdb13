import { createSocket } from "node:dgram";
import { coreDiscovery, readAdvertisement } from "@riziro/shared/core";

const PATIENCE_MS = 1500;

/**
 * Asks the local network where a Core is now. Only the one that is looked for, with the key that it is known by, is believed.
 * Resolves with nothing when it does not answer, and rejects only where no question can be asked.
 */
export function discoverCore(
  { coreId, pin }: { coreId: string; pin: string },
  { timeoutMs = PATIENCE_MS, networkAddress }: { timeoutMs?: number; networkAddress?: string | undefined } = {},
): Promise<readonly string[]> {
  return new Promise((resolve, reject) => {
    const { group, port, question } = coreDiscovery;
    const socket = createSocket({ type: "udp4", reuseAddr: true });
    const timer = setTimeout(() => end([]), timeoutMs);
    let isOver = false;
    function end(endpoints: readonly string[], error?: Error): void {
      if (isOver) return;
      isOver = true;
      clearTimeout(timer);
      socket.close();
      if (error) reject(error);
      else resolve(endpoints);
    }
    socket.on("error", (error) => end([], error));
    socket.on("message", (datagram) => {
      const found = readAdvertisement(datagram.toString());
      if (found?.coreId === coreId && found.pin.value === pin) end(found.endpoints);
    });
    socket.bind(port, () => {
      try {
        socket.addMembership(group, networkAddress);
        if (networkAddress) socket.setMulticastInterface(networkAddress);
        socket.setMulticastTTL(1);
        // A Core on this very machine answers too.
        socket.setMulticastLoopback(true);
        socket.send(question, port, group, (error) => error && end([], error));
      } catch (error) {
        // Without a network there is nobody to be found.
        end([], (error as NodeJS.ErrnoException).code === "ENODEV" ? undefined : (error as Error));
      }
    });
  });
}
