/*
 * Sends pages through one handler and watches its two outcomes, a program started or the call for
 * our windows, then the pages it must refuse.
 */
import { expect, test, vi } from "vitest";
import { useFakePrograms } from "../../system/fake-programs";
import { createStrayPages } from "./stray-pages";

const programs = useFakePrograms();
const application = "/Applications/Google Chrome.app";

test.skipIf(process.platform === "win32")(
  "a link of the system goes to the person's browser, by the system",
  async () => {
    programs.install("open");
    const onCalled = vi.fn();
    const ports = {
      browserPath: `${application}/Contents/MacOS/Google Chrome`,
      // With true here, the new tab page below would start the browser instead of reaching
      // `onCalled`.
      isInFront: async () => false,
      onCalled,
    };
    const take = createStrayPages({ ...ports, platform: "darwin" });
    const url = "https://example.com/?a=1&b=--flag";
    expect(take({ url })).toBe(true);
    // `take` answers before the program has started, so the call has to be waited for.
    await vi.waitFor(() =>
      expect(programs.calls()).toMatchObject([{ args: ["-n", "-a", application, "--args", url] }]),
    );
    expect(take({ url: "chrome://newtab/" })).toBe(true);
    await vi.waitFor(() => expect(onCalled).toHaveBeenCalledOnce());

    // A page has opened the first two, we the third.
    for (const page of [{ url, openerId: "A" }, { url: "" }, { url: "about:blank" }]) expect(take(page)).toBe(false);
    expect(createStrayPages({ ...ports, platform: "linux" })({ url })).toBe(false);
    // Still the one call from the first link: neither the new tab page nor a refused page has
    // started anything.
    expect(programs.calls()).toHaveLength(1);
  },
);
