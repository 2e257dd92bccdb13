import { expect, onTestFinished, test, vi } from "vitest";
import { startNoticeService } from "../../../../../tools/testing/notice-service";
import { createBusNotices } from "./notices";

test.skipIf(process.platform !== "linux")("a click is heard that comes together with the notice's number", async () => {
  const service = await startNoticeService({ clicksAtOnce: true });
  onTestFinished(service.close);
  vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", service.environment.DBUS_SESSION_BUS_ADDRESS);
  expect(await createBusNotices().show({ title: "提醒", body: "交周报" })).toBe("clicked");
});
