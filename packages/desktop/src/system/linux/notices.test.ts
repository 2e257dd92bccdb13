/*
 * Shows notices through a notice service that the tests start, found by the stubbed bus address,
 * and checks how show() ends after a click and after a withdrawal.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { startNoticeService } from "../../../../../tools/testing/notice-service";
import { createBusNotices } from "./notices";

test.skipIf(process.platform !== "linux")("a click is heard that comes together with the notice's number", async () => {
  const service = await startNoticeService({ clicksAtOnce: true });
  onTestFinished(service.close);
  vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", service.environment.DBUS_SESSION_BUS_ADDRESS);
  expect(await createBusNotices().show({ title: "提醒", body: "交周报" })).toBe("clicked");
});

test.skipIf(process.platform !== "linux")("a notice leaves the screen when it is withdrawn", async () => {
  const service = await startNoticeService();
  onTestFinished(service.close);
  vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", service.environment.DBUS_SESSION_BUS_ADDRESS);
  const withdrawal = new AbortController();
  const end = createBusNotices().show({ title: "Agent 需要你的回答", body: "先做哪个？" }, withdrawal.signal);
  await vi.waitFor(() => expect(service.shown).toHaveLength(1));
  withdrawal.abort();
  // abort() only asks the service to close the notice; the promise resolves when the service
  // signals that it has gone.
  expect(await end).toBe("closed");
});
