import type { PageMessages } from "@riziro/desktop";
import type { DeviceIdentity } from "@riziro/shared/messages";

export interface ChannelHandlerPorts {
  deviceIdentity(): Promise<DeviceIdentity>;
}

export function registerChannelHandlers(messages: PageMessages, { deviceIdentity }: ChannelHandlerPorts): void {
  messages.handle("auth:get-device-identity", () => deviceIdentity());
}
