/*
 * Checks that starts with the same root agree on one host, using real processes and sockets where
 * timing and crashes matter. Each test of the group gets a fresh folder as XDG_RUNTIME_DIR, in
 * which the starts meet. start() runs a bundled program as a child, while claim() takes part from
 * the test process itself. The tests of meeting places and hosts skip Windows, as they rely on
 * file modes and signals.
 */
import { chmod, mkdir, mkdtemp, readdir, rm, stat } from "node:fs/promises";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { build } from "esbuild";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { runProcess, startProcess, type OwnedProcess } from "../processes";
import { claimInstance, type InstanceClaim, type StartMessage } from ".";
import { meetingFolder } from "./meeting-place";
import { socketSeats } from "./seats";
import { parseStartMessage } from "./start-message";

// Extra fields are dropped, while a wrong type, a missing field or broken JSON gives undefined
// instead of an exception.
test.each([
  [`{"args":["a"],"cwd":"/"}`, { args: ["a"], cwd: "/" }],
  [`{"args":["a"],"cwd":"/","more":1}`, { args: ["a"], cwd: "/" }],
  [`{"args":["a",1],"cwd":"/"}`, undefined],
  [`{"args":"a","cwd":"/"}`, undefined],
  [`{"args":[]}`, undefined],
  [`null`, undefined],
  [`{"args":`, undefined],
])("a start message is read strictly: %s", (text, expected) => {
  expect(parseStartMessage(text)).toEqual(expected);
});

test.skipIf(process.platform === "win32")(
  "a start finds another place when somebody else holds the usual one",
  async () => {
    const folder = await mkdtemp(path.join(tmpdir(), "meet-"));
    onTestFinished(async () => {
      vi.unstubAllEnvs();
      await rm(folder, { recursive: true });
    });
    vi.stubEnv("XDG_RUNTIME_DIR", folder);
    // mkdtemp gives 0700. With 0755 the place is expected under a name with the user id, while the
    // later tests leave 0700 and find plain riziro in the runtime folder.
    await chmod(folder, 0o755);
    // Temporary folder and home point here too, so that a place chosen through them also lies in
    // this folder and is removed with it.
    vi.stubEnv("TMPDIR", folder);
    vi.stubEnv("HOME", folder);
    const usual = path.join(folder, `riziro-${process.getuid!()}`);
    expect(await meetingFolder()).toBe(usual);
    await chmod(usual, 0o777); // as little ours as a stranger's
    const other = await meetingFolder();
    expect(path.dirname(other)).toBe(folder);
    // The mask leaves out the bits for the file type, which stat puts into mode as well.
    expect((await stat(other)).mode & 0o777).toBe(0o700);
    // A host may be waiting there.
    await rm(usual, { recursive: true });
    expect(await meetingFolder()).toBe(other);
  },
);

describe.skipIf(process.platform === "win32")("one host for a root", () => {
  let programFolder: string;
  let program: string;
  let folder: string;
  let root: string;
  const owned: OwnedProcess[] = [];

  // A start as a real process: says what it became, and as host what it was told.
  const source = `
    import { claimInstance } from "./claim-instance";
    const [root, name, wait] = process.argv.slice(2);
    while (Date.now() < Number(wait)) {}
    const claim = await claimInstance({ root, message: { args: [name], cwd: process.cwd() }, limitMs: 30_000 });
    console.log(claim.kind);
    if (claim.kind === "first") {
      claim.onSecondStart((start) => console.log(start.args.join()));
      setInterval(() => {}, 1_000);
    }`;

  beforeAll(async () => {
    programFolder = await mkdtemp(path.join(tmpdir(), "start-"));
    program = path.join(programFolder, "start.mjs");
    // Bundled once into plain JavaScript for all tests, because the children run in Node.js
    // without the test runner's handling of TypeScript.
    await build({
      stdin: { contents: source, resolveDir: import.meta.dirname, loader: "ts" },
      bundle: true,
      platform: "node",
      format: "esm",
      outfile: program,
    });
  });
  afterAll(() => rm(programFolder, { recursive: true, force: true }));

  beforeEach(async () => {
    folder = await mkdtemp(path.join(tmpdir(), "run-"));
    root = path.join(folder, "root");
    vi.stubEnv("XDG_RUNTIME_DIR", folder);
  });
  afterEach(async () => {
    // splice empties the list, so the next test stops only its own processes. They are stopped
    // before their folder is removed.
    await Promise.all(owned.splice(0).map((each) => each.stop()));
    vi.unstubAllEnvs();
    await rm(folder, { recursive: true, force: true });
  });

  // Resolves once the child has printed the kind of its claim, so lines[0] is what it became. The
  // child spins until the time `at`, in milliseconds; 0 lies in the past and means at once.
  async function start(name: string, at = 0) {
    const started = await startProcess(process.execPath, [program, root, name, String(at)]);
    owned.push(started);
    const lines: string[] = [];
    started.stdout.on("data", (chunk: Buffer) => lines.push(...chunk.toString().trim().split("\n")));
    await vi.waitFor(() => expect(lines).not.toEqual([]));
    return { process: started, lines };
  }

  const claim = (limitMs = 30_000) => claimInstance({ root, message: { args: ["again"], cwd: "/" }, limitMs });
  const asFirst = (claimed: InstanceClaim) => {
    if (claimed.kind !== "first") throw new Error(`not first but ${claimed.kind}`);
    return claimed;
  };

  test("many starts at the same moment, also after a crash, give exactly one host that hears of the others", async () => {
    for (let round = 0; round < 3; round++) {
      const names = ["a", "b", "c", "d", "e", "f"];
      // All get nearly the same moment 400 ms ahead, so that different start-up times do not
      // spread the claims.
      const starts = await Promise.all(names.map((name) => start(`${name}${round}`, Date.now() + 400)));
      const hosts = starts.filter(({ lines }) => lines[0] === "first");
      expect(hosts).toHaveLength(1);
      // Six lines: its own "first" and one name from each of the five others.
      await vi.waitFor(() => expect(hosts[0]!.lines).toHaveLength(names.length));
      // SIGKILL allows no cleanup, so the next round starts among what a crash leaves behind. The
      // exit is awaited so that the dying host does not take part in it.
      process.kill(hosts[0]!.process.pid, "SIGKILL");
      await hosts[0]!.process.exited;
    }
    expect(await readdir(folder)).toEqual(["riziro"]);
    expect((await readdir(path.join(folder, "riziro"))).length).toBeLessThanOrEqual(4);
  });

  test("a host that hangs gives a result of its own", async () => {
    const host = await start("host");
    // A stopped process keeps its socket, so a connection can succeed while no answer comes.
    process.kill(host.process.pid, "SIGSTOP");
    expect(await claim(300)).toEqual({ kind: "unanswered" });
    // Continued so that it can react when afterEach stops it.
    process.kill(host.process.pid, "SIGCONT");
  });

  test("early messages wait for the listener, late starts for the end of the host", async () => {
    const first = asFirst(await claim());
    expect(await claim()).toEqual({ kind: "handed-over" });
    const heard: StartMessage[] = [];
    const release = first.onSecondStart((message) => heard.push(message));
    // Checked without waiting: onSecondStart hands over the kept messages before it returns.
    expect(heard).toEqual([{ args: ["again"], cwd: "/" }]);

    // This takes only the listener away. The host itself ends with first.release() 200 ms later,
    // and only then can `late` become first; its message must not reach the old listener.
    release();
    const late = claim();
    setTimeout(() => void first.release(), 200);
    await asFirst(await late).release();
    expect(heard).toHaveLength(1);
  });

  test("another root is another instance, and a link to the root is the same", async () => {
    const first = asFirst(await claim());
    const other = asFirst(await claimInstance({ root: `${root}-2`, message: { args: [], cwd: "/" } }));
    // The link points to the folder that holds the root, so both paths name one place though their
    // texts differ.
    await runProcess("ln", ["-s", folder, path.join(folder, "link")]);
    const linked = await claimInstance({ root: path.join(folder, "link", "root"), message: { args: [], cwd: "/" } });
    expect(linked.kind).toBe("handed-over");
    await Promise.all([first.release(), other.release()]);
  });

  test("a folder that others can enter is refused", async () => {
    await mkdir(path.join(folder, "riziro"), { mode: 0o755 });
    await expect(claim()).rejects.toThrow("无法安全使用");
  });

  test("a slow start cannot take a seat whose time is over", async () => {
    const seats = await socketSeats(root);
    // Stands for a start that saw seat 0 and was then held up while four hosts came and went, one
    // after another.
    const old = { number: 0, address: "" };
    for (const _ of [1, 2, 3, 4]) {
      await asFirst(await claim()).release();
    }
    // open really listens and keeps its server in a list, so that whatever take opened is closed
    // at the end.
    const reception = { open: (address: string) => listen(address), onMessage: () => () => {}, close: async () => {} };
    const servers: ReturnType<typeof createServer>[] = [];
    async function listen(address: string) {
      const server = createServer();
      servers.push(server);
      await new Promise<void>((resolve) => server.listen(address, resolve));
    }
    expect(await seats.take(old, reception)).toBeUndefined();
    servers.forEach((server) => server.close());
  });
});
