/*
 * Runs the store against real temporary folders, with made-up pages in place of files that an
 * agent wrote. `newStore` gives each test its own folder and a `save` that fills in title, summary
 * and a counted call id, so a test states just what it is about. The tests cover revisions and
 * their view state, simultaneous reading, refusals, cancelled turns, files changed by hand,
 * quotas, forks, and going back and forth in the history. Several of them rely on the order of the
 * saves, because the call ids "call-1", "call-2" and so on come from it.
 */
import { mkdirSync, readdirSync, readFileSync, realpathSync, symlinkSync, writeFileSync } from "node:fs";
import { mkdtemp } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { VisualizationRecord } from "@riziro/shared/messages";
import { expect, onTestFinished, test, vi } from "vitest";
import { removeFolder } from "../../../../../tools/testing/remove-folder";
import { knowsLinks } from "../../../../../tools/testing/wine";
import { openVisualizationStore, type Presentation } from ".";
import type { VisualizationInput } from "./input";

/**
 * One row is enough to see how objects are derived: it becomes "row-0", with the label "甲" and the
 * text "x: 甲；a: 1.5".
 */
const chart = { chartType: "bar", xKey: "x", series: [{ dataKey: "a" }], data: [{ x: "甲", a: 1.5 }] };

/**
 * The folder "s1" is not made here, so the first save has to create it. A page consists of the
 * path that was asked for, which lets a test recognize a page by its `filePath`. Whatever is in
 * `how` comes last and replaces the defaults, the counted call id among them.
 */
async function newStore() {
  // The temporary folder can lie behind a symbolic link, as on macOS, so its real path is taken
  // before the store sees it.
  const folder = realpathSync(await mkdtemp(join(tmpdir(), "riziro-visualizations-")));
  onTestFinished(() => removeFolder(folder));
  const root = join(folder, "s1");
  const store = openVisualizationStore(root, "s1");
  let calls = 0;
  const save = (input: VisualizationInput, how: Partial<Presentation> = {}) =>
    store.save(
      { title: "图", summary: "说明", ...input },
      { toolCallId: `call-${++calls}`, readPage: (path) => Promise.resolve(`<p>${path}</p>`), check: () => {}, ...how },
    );
  return { folder, root, store, save };
}

/**
 * Makes the pair that an update has to name: which visualization it changes, and on which revision
 * it stands.
 */
const nextOf = ({ id, revision }: VisualizationRecord) => ({ visualizationId: id, baseRevision: revision });

test("each revision stays readable, with what was chosen in it, and only the newest can be changed", async () => {
  const { store, save } = await newStore();
  const first = await save({ filePath: "一" });
  await store.saveViewState(first.id, first.revision, { tab: 2 });
  const second = await save({ ...nextOf(first), chart });
  // The second save ran as "call-2", but the record keeps the call that first made the
  // visualization.
  expect(second).toMatchObject({ id: first.id, recordVersion: 2, toolCallId: "call-1", kind: "data", format: "chart" });
  expect(second.objects).toEqual([{ id: "row-0", label: "甲", text: "x: 甲；a: 1.5" }]);
  // `first` is no longer current after the second save, so a change that stands on it is refused.
  await expect(save({ ...nextOf(first), chart })).rejects.toThrow("可视化基础 revision 已过期，更新被拒绝");

  expect((await store.read(first.id)).record).toEqual(second);
  expect(await store.read(first.id, first.revision)).toEqual({
    record: first,
    html: '<meta charset="UTF-8">\n<p>一</p>',
  });
  expect(await store.readViewState(first.id, first.revision)).toEqual({ tab: 2 });
  // View state belongs to one revision; the new one starts empty although the old one has a tab
  // chosen.
  expect(await store.readViewState(first.id, second.revision)).toEqual({});
});

test("nobody misses a visualization while it is changed", async () => {
  const { store, save } = await newStore();
  let newest = await save({ chart });
  const counts = new Set<number>();
  let isChanging = true;
  // Each loop lists again as soon as it has an answer, so eight readers overlap with the thirty
  // changes. A moment in which the visualization was gone would put a 0 into the set.
  const look = async () => {
    while (isChanging) counts.add((await store.list()).length);
  };
  const looks = Array.from({ length: 8 }, look);
  for (let change = 0; change < 30; change++) newest = await save({ ...nextOf(newest), chart });
  // The loops end only through this flag, so it has to be cleared before they are awaited.
  isChanging = false;
  await Promise.all(looks);
  expect([...counts]).toEqual([1]);
});

test("a call that is made again finds what it has made", async () => {
  const { store, save } = await newStore();
  const first = await save({ chart }, { toolCallId: "same" });
  // No `visualizationId` is passed, so it is the call id alone that leads back to the first record
  // instead of making a second one.
  expect(await save({ chart }, { toolCallId: "same" })).toEqual(first);
  expect(await store.list()).toEqual([first]);
});

test.each<[string, VisualizationInput]>([
  ["必须且只能提供 chart 或 filePath", {}],
  ["必须且只能提供 chart 或 filePath", { chart, filePath: "a" }],
  ["原生图表的格式与对象由宿主生成", { chart, objects: [] }],
  ["更新可视化必须同时提供 visualizationId 和 baseRevision", { chart, baseRevision: "a" }],
  ["可视化标题超过 120 字符", { chart, title: "长".repeat(121) }],
])("refuses: %s", async (refusal, input) => {
  const { save } = await newStore();
  await expect(save(input)).rejects.toThrow(refusal);
});

test("a page counts with what is added to it", async () => {
  const { save } = await newStore();
  const page = (bytes: number) => ({ readPage: () => Promise.resolve("a".repeat(bytes)) });
  // The limit is 512 × 1024 = 524,288 bytes. The page alone would just fit, but the 23 bytes of
  // the charset line put it over.
  await expect(save({ filePath: "a" }, page(524_288))).rejects.toThrow("512 KiB");
  // 524,265 bytes and the 23 that are added make exactly 524,288, which is still allowed.
  await save({ filePath: "a" }, page(524_288 - '<meta charset="UTF-8">\n'.length));
});

test("a turn that ends meanwhile publishes nothing", async () => {
  const { store, save } = await newStore();
  const first = await save({ chart });
  let looks = 0;
  // Lets two looks pass and throws at the third, so the save is stopped late, when it has already
  // begun its work.
  const check = () => {
    if (++looks > 2) throw new Error("本轮已取消，不能公布可视化");
  };
  await expect(save({ ...nextOf(first), chart, title: "新" }, { check })).rejects.toThrow("本轮已取消");
  expect(looks).toBe(3);
  // Not with the next rewind either.
  expect(await store.follow({ callIds: new Set(["call-1", "call-2"]), until: Date.now() })).toEqual([]);
  expect(await store.list()).toEqual([first]);
});

test("what was changed by hand is refused, and left out of the list", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  const { root, store, save } = await newStore();
  const [page, drawing] = [await save({ filePath: "一" }), await save({ chart })];
  // The name of the file stays and its content changes, so the hash over page and record no longer
  // gives the revision.
  writeFileSync(join(root, page.id, "revisions", `${page.revision}.html`), "<p>二</p>");
  await expect(store.read(page.id)).rejects.toThrow("可视化记录损坏：revision hash 不匹配");
  const record = join(root, drawing.id, "record.json");
  // Only the current record is changed here; the copy kept with the revision still has the old
  // summary, and the two no longer agree.
  writeFileSync(record, readFileSync(record, "utf8").replace("说明", "别的"));
  await expect(store.read(drawing.id)).rejects.toThrow("可视化记录损坏：当前记录与修订不匹配");
  // The page stays in the list although its HTML was changed; that shows only when it is read. The
  // one warning is for the drawing.
  expect(await store.list()).toEqual([page]);
  expect(warn).toHaveBeenCalledOnce();
  await expect(openVisualizationStore(root, "s2").read(page.id)).rejects.toThrow("不属于当前会话");
  await expect(store.read("../s2")).rejects.toThrow("可视化 id 无效");
});

test("links and a full store take nothing more, and what is there stays", async () => {
  const { folder, root, store, save } = await newStore();
  const first = await save({ chart });
  // With the first visualization, the 127 empty folders make 128, so the next new one is one too
  // many.
  for (let count = 1; count < 128; count++) mkdirSync(join(root, crypto.randomUUID()));
  await expect(save({ chart })).rejects.toThrow("本会话已达到 128 个可视结果额度；旧结果保持可用");
  // A change to what is already there takes no further place and still goes through.
  const second = await save({ ...nextOf(first), chart, title: "新" });
  if (knowsLinks) {
    symlinkSync(folder, join(root, "link"));
    await expect(save({ ...nextOf(second), chart })).rejects.toThrow("可视化存储不能包含符号链接");
  }
  expect((await store.read(first.id)).record).toEqual(second);
  expect(readdirSync(join(root, first.id))).toEqual(["record.json", "revisions"]);
});

test("a fork gets what there was at its time", async () => {
  const { folder, store, save } = await newStore();
  const first = await save({ filePath: "一" });
  await store.saveViewState(first.id, first.revision, { tab: 2 });
  const time = first.updatedAt;
  // Times are in milliseconds, so without this wait the next save could carry the same time as the
  // first and would then belong to the fork as well.
  await vi.waitUntil(() => Date.now() > time);
  await save({ ...nextOf(first), filePath: "二" });
  await save({ chart });
  const fork = openVisualizationStore(join(folder, "s2"), "s2");
  // The call id leaves out the chart, which "call-3" made, and the time leaves out the second page
  // of the first visualization.
  await store.passOn(fork, { callIds: new Set(["call-1"]), until: time });
  const [record, ...others] = await fork.list();
  expect(others).toEqual([]);
  expect(record).toMatchObject({ id: first.id, sessionId: "s2", toolCallId: "call-1" });
  expect((await fork.read(first.id)).html).toContain("一");
  expect(await fork.readViewState(record!.id, record!.revision)).toEqual({ tab: 2 });

  // The agent of a fork, and of a fork's fork, knows the revision by its first name.
  const forkOfFork = openVisualizationStore(join(folder, "s3"), "s3");
  await fork.passOn(forkOfFork, { callIds: new Set(["call-1"]), until: 0 });
  // The session id is part of the hash, so the copies in the forks have revisions of their own.
  // The change still names the revision from the first session, and both forks must accept it.
  const change = { title: "图", summary: "说明", ...nextOf(first), filePath: "三" };
  const how = { toolCallId: "call-9", readPage: (path: string) => Promise.resolve(`<p>${path}</p>`), check: () => {} };
  for (const store of [fork, forkOfFork]) expect(await store.save(change, how)).toMatchObject({ recordVersion: 2 });
});

test("what is current follows the history there and back, and is what the next change stands on", async () => {
  const { store, save } = await newStore();
  const first = await save({ filePath: "一" });
  const second = await save({ ...nextOf(first), filePath: "二" });
  const historyOf = (...callIds: string[]) => ({ callIds: new Set(callIds), until: Date.now() });
  expect(await store.follow(historyOf("call-1"))).toEqual([first]);
  expect(await store.follow(historyOf("call-1", "call-2"))).toEqual([second]);
  expect(await store.follow(historyOf())).toEqual([]);
  // Going back makes the first revision current again, so the third change may stand on it and the
  // second revision is the one that has expired.
  await store.follow(historyOf("call-1"));
  expect((await store.read(first.id)).html).toContain("一");
  const third = await save({ ...nextOf(first), filePath: "三" });
  expect(await store.list()).toEqual([third]);
  await expect(save({ ...nextOf(second), filePath: "四" })).rejects.toThrow("已过期");
});
