/*
 * Tests the macOS parts without touching the real dialogs, clipboard or keychain: small fake
 * programs take the place of `osascript`, `pbcopy`, `pbpaste` and `security`, and record how they
 * were called. The fake `osascript` really runs our scripts, with objects that imitate those of
 * the system, so the scripts themselves are tested too. The last two tests start no program and
 * stand outside the group that Windows skips.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { useFakePrograms } from "../fake-programs";
import { takeSteps } from "../keychain";
import { macosDialogs } from "./dialogs";
import { macosKeychain } from "./keychain";
import { agentDescription, launchAgent } from "./launch-agent";
import { pasteText } from "./paste";

describe.skipIf(process.platform === "win32")("with stand-ins for the system's programs", () => {
  const programs = useFakePrograms();

  // Runs the script as the system does, in front of a user who does `act`.
  const osascript = (act: string) => `
    const script = args[args.indexOf("-e") + 1];
    const cancelled = Object.assign(new Error("User canceled."), { errorNumber: -128 });
    const app = { activate() {}, ${act} };
    const Application = { currentApplication: () => app };
    const run = new Function("Application", "Path", script + "; return run;")(Application, (path) => path);
    console.log(run(args.slice(args.indexOf("-e") + 2)));`;

  // Quotes, a backslash, a `${1}` and a line break would each spoil or change a script that had
  // the text pasted into it.
  const text = `"引号" \\ \${1}\n第二行`;
  const question = { kind: "warning", title: "标题", text, buttons: ["取消", "允许"], cancelButton: 0 } as const;

  // In the first case the fake user presses button 1 only if the second line of the text arrived.
  // In the second the cancel error becomes null and then `cancelButton`, which is 0.
  test.each([
    [`displayDialog: (text, options) => ({ buttonReturned: options.buttons[text.includes("第二行") ? 1 : 0] })`, 1],
    [`displayDialog() { throw cancelled; }`, 0],
  ])("a message answers the chosen button: %s", async (act, expected) => {
    programs.install("osascript", osascript(act));
    expect(await macosDialogs.showMessage(question)).toBe(expected);
    const [call] = programs.calls();
    // Just one argument holds the text: the JSON at the end, not the script before it.
    expect(call!.args.filter((argument) => argument.includes("第二行"))).toHaveLength(1);
    expect(JSON.parse(call!.args.at(-1)!)).toMatchObject({ text, defaultButton: 0, cancelButton: 0 });
  });

  test("files, folders and names are chosen, or nothing", async () => {
    // Each fake answers from the options it receives, so a wrong option shows up in the result.
    const act = `
      chooseFile: ({ multipleSelectionsAllowed }) => (multipleSelectionsAllowed ? ["/a", "/b"] : "/a"),
      chooseFolder() { throw cancelled; },
      chooseFileName: ({ defaultLocation, defaultName }) => defaultLocation + "/" + defaultName`;
    programs.install("osascript", osascript(act));
    expect(await macosDialogs.openFiles({})).toEqual(["/a"]);
    expect(await macosDialogs.openFiles({ multiple: true })).toEqual(["/a", "/b"]);
    expect(await macosDialogs.openFiles({ directories: true })).toEqual([]);
    // The folder must exist, or `existingFolder` would drop it and the fake could not put the same
    // path together again.
    const suggestedPath = `${programs.folder()}/新.md`;
    expect(await macosDialogs.saveFile({ suggestedPath })).toBe(suggestedPath);
  });

  // While no board file exists, the fake clipboard holds one picture. Its extra type "promised"
  // has no data, so it must be left out of what is remembered.
  test("a copied picture is on the clipboard again after a text was pasted elsewhere", async () => {
    // Scripts see objects of the system, which give their value as `js`.
    programs.install(
      "osascript",
      `const file = folder + "/board";
       const read = () => (fs.existsSync(file) ? JSON.parse(fs.readFileSync(file, "utf8")) : [[["public.png", "iVBO"]]]);
       const data = (content) => ({ js: content, isNil: () => !content, base64EncodedStringWithOptions: () => ({ js: content }) });
       const board = {
         get pasteboardItems() {
           return { js: read().map((contents) => ({
             types: { js: [...contents.map(([type]) => ({ js: type })), { js: "promised" }] },
             dataForType: (wanted) => data(contents.find(([type]) => type === wanted.js)?.[1]),
           })) };
         },
         get clearContents() { return fs.writeFileSync(file, "[]"); },
         writeObjects: (items) => (fs.writeFileSync(file, JSON.stringify(items)), true),
       };
       const $ = Object.assign((value) => value, {
         NSPasteboard: { generalPasteboard: board },
         NSFileHandle: { fileHandleWithStandardInput: { readDataToEndOfFile: input } },
         NSString: { alloc: { initWithDataEncoding: (text) => ({ js: text }) } },
         NSData: { alloc: { initWithBase64EncodedStringOptions: (content) => content } },
         NSPasteboardItem: { alloc: { get init() {
           return Object.assign([], { setDataForType(content, type) { this.push([type, content]); } });
         } } },
         NSDictionary: { dictionaryWithObjectForKey: () => ({}) },
         AXIsProcessTrustedWithOptions: () => true,
       });
       const script = args[args.indexOf("-e") + 1];
       if (script.includes("writeObjects") && fs.existsSync(folder + "/refuses")) process.exit(1);
       const run = script.includes("run()") ? new Function("$", "ObjC", script + "; return run;")($, { import() {} }) : () => "";
       console.log(run());`,
    );
    programs.install("pbcopy", `fs.writeFileSync(folder + "/board", JSON.stringify([[["text", input]]]));`);
    // `giveBack` restores the old content only while the clipboard still holds the pasted text, so
    // this fake must return exactly what `pbcopy` stored.
    programs.install(
      "pbpaste",
      `process.stdout.write(JSON.parse(fs.readFileSync(folder + "/board"))[0][0][1], "latin1");`,
    );
    await pasteText("你好");
    expect(readFileSync(join(programs.folder(), "board"), "utf8")).toBe('[[["public.png","iVBO"]]]');

    // The text has arrived all the same.
    writeFileSync(join(programs.folder(), "refuses"), "");
    // The script that gives the picture back now exits with 1. That is only logged, and a
    // rejection here would fail the test.
    await pasteText("再见");
  });

  test("the keychain keeps the first key, which stands in no command line", async () => {
    // Imitates the two commands in use: `-i` stores the key that follows `-w` in its input, and a
    // search prints it or exits with 44 while there is none.
    programs.install(
      "security",
      `const file = folder + "/key";
       if (args[0] === "-i") fs.writeFileSync(file, input.trim().split(" -w ")[1]);
       else if (fs.existsSync(file)) console.log(fs.readFileSync(file, "utf8"));
       else process.exit(44);`,
    );
    const key = await takeSteps(macosKeychain.masterKey(false), new AbortController().signal);
    expect(key).toHaveLength(32);
    // The second round finds the key at its first read and adds nothing, so both rounds agree.
    expect(await takeSteps(macosKeychain.masterKey(false), new AbortController().signal)).toEqual(key);
    const commandLines = JSON.stringify(programs.calls().map(({ args }) => args));
    // The fake records arguments apart from input, and the key may appear only in the latter.
    expect(commandLines).not.toContain(Buffer.from(key).toString("base64"));
  });
});

test("a program in a folder that is closed at login is not set to start then", async () => {
  // The first folder below the home folder decides. The refusal comes before anything is created
  // or written, so the real home folder stays as it was.
  const place = join(homedir(), "Documents", "Riziro", "riziro");
  await expect(launchAgent.set([place])).rejects.toThrow("请把 Riziro 的文件夹移到别处");
});

test("the start command stands in the login agent as it is", () => {
  // Markup characters become numeric references, such as `&` with code 38 turning into `&#38;`,
  // and each argument keeps a line of its own.
  expect(agentDescription(["/Applications/a&b", "<x>"])).toContain(
    "<string>/Applications/a&#38;b</string>\n    <string>&#60;x&#62;</string>",
  );
});
