/*
 * Turns the state of the phone service into words and a connection state. An error counts as a
 * fault while the service is enabled, and so does a timeout without it running.
 */
import type { BotConnection, RemoteServiceStatus } from "@riziro/shared/messages";

type Service = Pick<RemoteServiceStatus, "enabled" | "running" | "error">;

export const isFaulty = ({ enabled, error, running }: Service, timedOut: boolean): boolean =>
  enabled && (Boolean(error) || (timedOut && !running));

export function phoneServiceLabel(service: Service, timedOut = false): string {
  // Running while not enabled means that it was started some other way than by the setting.
  if (!service.enabled) return service.running ? "运行中（由 RIZIRO_REMOTE 开启）" : "未开启";
  if (isFaulty(service, timedOut)) return service.error ? "启动失败" : "启动超时";
  return service.running ? "运行中" : "正在启动";
}

export function connectionOfPhones(service: Service | null): BotConnection {
  if (!service) return "disconnected";
  // Comes before running, so a service that runs with an error is still shown as failed.
  if (service.error) return "error";
  if (service.running) return "connected";
  return service.enabled ? "connecting" : "disconnected";
}

/** One line for the card that leads to the panel. */
export function phoneSummary(service: Service | null, paired: number | undefined): string {
  if (!service) return "正在读取服务状态";
  if (!service.enabled && !service.running) return "未开启";
  return phoneServiceLabel(service) + (paired === undefined ? "" : ` · ${paired} 台已配对`);
}
