/*
 * Answers what pages ask about channels and the device. Channels pass through toPageChannel before
 * they leave, and every change goes to the store first, then to the windows as a notice.
 */
import type { PageMessages } from "@riziro/desktop";
import type { DeviceIdentity } from "@riziro/shared/messages";
import type { ChannelStore } from "./store/channel-store";
import { toPageChannel } from "./store/stored-channel";

export interface ChannelHandlerPorts {
  deviceIdentity(): Promise<DeviceIdentity>;
  store: ChannelStore;
  /** Every window loads its list of channels again. */
  channelsChanged(): void;
}

export function registerChannelHandlers(messages: PageMessages, ports: ChannelHandlerPorts): void {
  const { deviceIdentity, store, channelsChanged } = ports;

  messages.handle("auth:get-device-identity", () => deviceIdentity());

  messages.handle("channel:list", () => store.list().map(toPageChannel));
  messages.handle("channel:create", (_, input) => {
    const channel = store.create(input);
    // Comes after the store has taken the change, so windows that load again find it. If the store
    // throws, no notice goes out.
    channelsChanged();
    return toPageChannel(channel);
  });
  messages.handle("channel:update", (_, id, changes) => {
    const channel = store.update(id, changes);
    channelsChanged();
    return toPageChannel(channel);
  });
  messages.handle("channel:delete", (_, id) => {
    store.remove(id);
    channelsChanged();
  });
  // Tells only whether there is a key, never the key itself. An unknown channel and an empty key
  // both give false.
  messages.handle("channel:decrypt-key", (_, id) => (store.find(id)?.apiKey ?? "") !== "");

  // Without an account there is no official channel, and nothing that one would forbid.
  messages.handle("channel:get-official-health", () => []);
  messages.handle("channel:get-commercial-mode", () => false);
  messages.handle("channel:get-account-capabilities", () => ({
    commercialMode: false,
    canSelfConfig: true,
    membershipTier: "free",
  }));
}
