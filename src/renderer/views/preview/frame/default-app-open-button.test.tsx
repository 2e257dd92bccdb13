/*
 * Clicks the rendered button while the host answers "revealed", and expects an info toast saying
 * that the file is only shown in its folder.
 */
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { toast } from "../../../lib/toast";
import { DefaultAppOpenButton } from "./default-app-open-button";

// Other host calls get a promise that never settles, so they cannot affect the result.
vi.mock("../../../lib/desktop-api", () => ({
  desktopAPI: new Proxy(
    { getDefaultAppForFile: async () => ({ name: "终端" }), systemOpenFile: async () => "revealed" },
    { get: (known, name) => Reflect.get(known, name) ?? (() => new Promise(() => {})) },
  ),
}));

test("who opens a file that would run reads why it is only shown in its folder", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const told = vi.spyOn(toast, "info");
  // Created outside the render because a new object would make the button load its application
  // again.
  const access = {};
  await act(async () =>
    createRoot(document.body).render(<DefaultAppOpenButton filePath="/a/run.sh" access={access} />),
  );
  await act(async () => document.querySelector("button")!.click());
  expect(told).toHaveBeenCalledWith(expect.stringContaining("只在文件夹中显示"));
});
