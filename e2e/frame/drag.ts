import type { Locator } from "playwright-core";
import { until } from "./until";

/** As a hand does it: it keeps moving, and lets go when the list shows where the row will be. One jump may be missed. */
export async function dragBefore(handle: Locator, row: Locator): Promise<void> {
  const page = row.page();
  await handle.hover();
  await page.mouse.down();
  let step = 0;
  await until("the list shows the new place", async () => {
    const { x, y } = (await row.boundingBox())!;
    await page.mouse.move(x + 40 + (step++ % 10), y + 4, { steps: 3 });
    return (await page.locator("[data-drop-line=before]").count()) > 0;
  });
  await page.mouse.up();
}

/** As the system does it, with real paths. */
export async function dropFiles(target: Locator, ...files: string[]): Promise<void> {
  const { x, y } = (await target.boundingBox())!;
  const session = await target.page().context().newCDPSession(target.page());
  const drag = { x: x + 10, y: y + 10, data: { items: [], files, dragOperationsMask: 1 } };
  for (const type of ["dragEnter", "dragOver"] as const)
    await session.send("Input.dispatchDragEvent", { type, ...drag });
  await target
    .page()
    .getByText(/^松开以/)
    .waitFor();
  await session.send("Input.dispatchDragEvent", { type: "drop", ...drag });
}
