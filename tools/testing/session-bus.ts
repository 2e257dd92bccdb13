import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import dbus from "dbus-native";

/** A session bus, as a Linux desktop has one, for services that a test makes up. `environment` leads a host there. */
export async function startSessionBus() {
  const folder = mkdtempSync(path.join(tmpdir(), "riziro-bus-"));
  const broker = dbus.createBroker();
  const busAddress = await new Promise<string>((resolve, reject) =>
    broker.listen({ socket: path.join(folder, "bus") }, (error, address) => (error ? reject(error) : resolve(address))),
  );
  const bus = dbus.sessionBus({ busAddress });
  return {
    bus,
    environment: { DBUS_SESSION_BUS_ADDRESS: busAddress },
    close() {
      bus.connection.end();
      broker.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
