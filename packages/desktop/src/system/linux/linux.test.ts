/*
 * Runs the Linux system services against fake programs that the tests install under the names of
 * the real ones, then checks both what a service answers and which arguments and input the program
 * was given. services() builds a fresh set each time, so a program found or a key read by one set
 * is not known to the next. A fake's behaviour is a piece of script, in which the tests use args,
 * input, fs and folder. The last test needs no program and runs on every platform.
 */
import { mkdirSync, readFileSync, realpathSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { describe, expect, test, vi } from "vitest";
import { createSystemServices } from "..";
import { useFakePrograms } from "../fake-programs";
import { desktopEntry } from "./launcher";

/**
 * vi.mock is lifted above the imports, so the flag has to be lifted with it. It sits in an object
 * because a test changes it later, and the mock reads it at each call.
 */
const gtk = vi.hoisted(() => ({ isInstalled: false }));
// Only hasGtk is replaced; the rest of the module stays real. While the flag is false the dialogs
// go to zenity or kdialog, even on a machine that has GTK.
vi.mock(import("./gtk"), async (original) => ({ ...(await original()), hasGtk: () => gtk.isInstalled }));

describe.skipIf(process.platform !== "linux")("the system's own programs", () => {
  const programs = useFakePrograms();
  const services = () => createSystemServices({ startCommand: ["/opt/riziro/riziro"] });
  // Holds what a markup, shell or escape reading would change: quotes, a tag, an entity, command
  // substitutions and a backslash. The n in "C:\\new" follows a real backslash; the only line
  // break is the one before the second line.
  const trickyText = `第一行 "引号" '单' <b>&amp; $(id) \`id\` C:\\new\n第二行`;

  describe("dialogs", () => {
    test("a message arrives as it is, and the chosen button comes back", async () => {
      // The fake prints the label of an extra button and exits with 1, the code that a cancel
      // gives too. So the printed label has to decide, and "总是" stands at index 2.
      programs.install("zenity", `console.log("总是"); process.exit(1);`);
      const buttons = ["取消", "允许", "总是"];
      // Button 0 is named as the cancelling one and becomes the cancel label. Of the others, the
      // first is the OK button and the next an extra one.
      const options = { kind: "warning", title: trickyText, text: trickyText, buttons, cancelButton: 0 } as const;
      expect(await services().dialogs.showMessage(options)).toBe(2);
      expect(programs.calls()[0]!.args).toEqual([
        "--question",
        `--title=${trickyText}`,
        `--text=${trickyText}`,
        "--no-markup",
        "--width=480",
        "--ok-label=允许",
        "--cancel-label=取消",
        "--extra-button=总是",
        "--default-cancel",
      ]);
    });

    // The zenity row prints "//" between two absolute paths, so a line break inside the second
    // name stays part of it. The kdialog row has one path per line. Exit code 1 without any output
    // is a user who cancelled, and gives an empty list.
    test.each([
      ["zenity", `console.log("/a/b 1//" + "/c/新\\n行");`, ["/a/b 1", "/c/新\n行"]],
      ["zenity", `process.exit(1);`, []],
      ["kdialog", `console.log("/a/b 1\\n/c");`, ["/a/b 1", "/c"]],
      ["kdialog", `process.exit(1);`, []],
    ])("%s answers chosen files: %s", async (name, behaviour, expected) => {
      programs.install(name, behaviour);
      expect(await services().dialogs.openFiles({ multiple: true })).toEqual(expected);
      expect(programs.calls()[0]!.args).toContain("--title=选择文件");
    });

    test("what names no folder is saved where the person's files are", async () => {
      // Answers with its own working directory and the value of its last argument, so the result
      // shows where the dialog was started and that the bare name was passed on unchanged.
      programs.install("zenity", `console.log(process.cwd() + "/" + args.at(-1).split("=")[1]);`);
      const chosen = await services().dialogs.saveFile({ suggestedPath: "备份.zip" });
      // process.cwd() in the fake has symbolic links resolved, so the home folder must be resolved
      // as well before the two are compared.
      expect(chosen).toBe(path.join(realpathSync(homedir()), "备份.zip"));
    });

    test("a program that cannot show itself is no user who cancelled", async () => {
      // The exit code is the same as for a cancel; only the words on standard error tell the two
      // apart.
      programs.install("zenity", `console.error("Gtk-WARNING **: cannot open display: "); process.exit(1);`);
      await expect(services().dialogs.saveFile({})).rejects.toThrow("对话框无法显示");
    });

    test("GTK that finds no display is no user who cancelled either", async ({ onTestFinished }) => {
      gtk.isInstalled = true;
      // The flag is shared by the tests of this file, so it is put back even when an expectation
      // fails.
      onTestFinished(() => void (gtk.isInstalled = false));
      vi.stubEnv("DISPLAY", ":9999");
      const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
      await expect(services().dialogs.openFiles({ directories: true })).rejects.toThrow("对话框无法显示");
      // Where GTK 3 is present, opening the display fails; where it is not, loading the library
      // does. Accepting both warnings lets the test run on either machine.
      expect(warn.mock.calls[0]![1]).toMatch(/Error: no display|libgtk-3/);
      warn.mockRestore();
    });

    test("without a program the files say what to install, and a message goes to standard error", async () => {
      const { dialogs, whyUnavailable } = services();
      expect(whyUnavailable("file-dialogs")).toContain("请安装 zenity 或 kdialog");
      await expect(dialogs.openFiles({})).rejects.toMatchObject({ name: "UnavailableError", ability: "file-dialogs" });
      const write = vi.spyOn(process.stderr, "write").mockReturnValue(true);
      // With no buttons given and no program to ask, the answer is index 0, and the text reaches
      // standard error without any escaping.
      expect(await dialogs.showMessage({ kind: "error", title: "启动", text: trickyText })).toBe(0);
      expect(write).toHaveBeenCalledWith(`启动\n${trickyText}\n`);
      write.mockRestore();
    });
  });

  test("a file opens in an editor that is installed", async () => {
    programs.install("subl");
    const { system } = services();
    const editors = await system.installedEditors();
    expect(editors).toEqual([{ name: "Sublime Text", appPath: path.join(programs.folder(), "bin/subl") }]);
    await system.openInEditor(editors[0]!, "/a/报告 1.md");
    // Polled because the editor may record its call only after openInEditor has resolved.
    await expect.poll(programs.calls).toMatchObject([{ name: "subl", args: ["/a/报告 1.md"] }]);
  });

  describe("clipboard", () => {
    // Keeps the clipboard in a file. Writing as "latin1" turns each character of the input back
    // into one byte, which keeps a picture's bytes intact. Reading hands out the same bytes
    // whatever format is asked for, and exits with 1 when nothing was copied.
    const xclip = `
      const file = folder + "/clipboard";
      if (args.includes("-in")) fs.writeFileSync(file, input, "latin1");
      else if (fs.existsSync(file)) process.stdout.write(fs.readFileSync(file));
      else process.exit(1);`;

    test("text comes back as it was; a picture and nothing are no text", async () => {
      programs.install("xclip", xclip);
      const { clipboard } = services();
      expect(await clipboard.readText()).toBe("");
      await clipboard.writeText(trickyText);
      expect(await clipboard.readText()).toBe(trickyText);
      // 0x89 cannot begin a UTF-8 character. The fake gives these bytes out even to a request for
      // text, so readText has to notice by itself that they are none.
      const png = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0xff]);
      await clipboard.writeImage(png);
      expect(readFileSync(path.join(programs.folder(), "clipboard"))).toEqual(png);
      expect(await clipboard.readText()).toBe("");
    });

    test("a program without pictures is told apart from none", async () => {
      const { clipboard, whyUnavailable } = services();
      expect(whyUnavailable("clipboard")).toContain("请安装 xclip");
      programs.install("xsel");
      // The same services find the program now: that it was missing before has not been
      // remembered.
      expect(whyUnavailable("clipboard")).toBeUndefined();
      await expect(clipboard.writeImage(new Uint8Array())).rejects.toThrow("xsel 不支持图片");
    });
  });

  describe("secure storage", () => {
    // Keeps items as the real program lists them; the file "locked" hides their secrets.
    const secretTool = `
      const items = folder + "/items";
      if (args[0] === "store") fs.appendFileSync(items, "[/1]\\nsecret = " + input + "\\ncreated = 2026\\n");
      else if (fs.existsSync(items)) {
        if (args.includes("--unlock")) fs.rmSync(folder + "/locked");
        const text = fs.readFileSync(items, "utf8");
        process.stdout.write(fs.existsSync(folder + "/locked") ? text.replace(/^secret.*\\n/gm, "") : text);
      }`;

    // Acts like a new start of the app: nothing is remembered from earlier services, and the key
    // has to come from the keychain again.
    async function opened() {
      const parts = services();
      await parts.secureStorage.open();
      return parts;
    }

    test("nobody waits for a slow keychain, and its key counts when it comes", async () => {
      // The fake spins until the file "go" exists. Both questions below must be answered
      // meanwhile, without waiting for it.
      programs.install("secret-tool", `while (!fs.existsSync(folder + "/go")); ${secretTool}`);
      const { secureStorage } = services();
      expect([secureStorage.isAvailable(), secureStorage.isWaiting()]).toEqual([false, true]);
      writeFileSync(path.join(programs.folder(), "go"), "");
      await secureStorage.open();
      expect([secureStorage.isAvailable(), secureStorage.isWaiting()]).toEqual([true, false]);
    });

    test("one key in the keychain seals every text, and no command line shows it", async () => {
      programs.install("secret-tool", secretTool);
      const sealed = (await opened()).secureStorage.encrypt("秘密");
      const { secureStorage } = await opened();
      expect(secureStorage.decrypt(sealed)).toBe("秘密");
      expect(secureStorage.decrypt(secureStorage.encrypt(""))).toBe("");
      // Flips the lowest bit of the last byte. A changed text must be refused, not decrypted into
      // something else.
      expect(() => secureStorage.decrypt(sealed.with(-1, sealed.at(-1)! ^ 1))).toThrow("无法解密");

      const calls = programs.calls();
      const key = calls.find(({ args }) => args[0] === "store")!.input;
      expect(Buffer.from(key, "base64")).toHaveLength(32);
      expect(JSON.stringify(calls.map(({ args }) => args))).not.toContain(key);
      // The first opening lists, finds nothing, stores a key and lists again; the second lists
      // once and finds it. That makes 3 + 1 calls.
      expect(calls).toHaveLength(4);
    });

    test("a locked keychain is unlocked in the background, and its key is kept", async () => {
      programs.install("secret-tool", secretTool);
      const sealed = (await opened()).secureStorage.encrypt("秘密");
      // From now on the fake lists the item without its secret line, until a search with
      // "--unlock" removes this file.
      writeFileSync(path.join(programs.folder(), "locked"), "");
      const { secureStorage, whyUnavailable } = await opened();
      expect(secureStorage.isAvailable()).toBe(false);
      expect(whyUnavailable("secure-storage")).toBe("系统钥匙串尚未解锁");
      // Nothing here opens the storage a second time; the unlocking goes on by itself after open()
      // has resolved.
      await vi.waitFor(() => expect(secureStorage.isAvailable()).toBe(true));
      expect(secureStorage.decrypt(sealed)).toBe("秘密");
    });

    // The first row has no program at all, the second one that fails. Of the failure the first
    // line is shown, without its "secret-tool: " prefix. encrypt() must throw the same reason and
    // never hand back unsealed text.
    test.each([
      [undefined, "请安装 secret-tool"],
      [`console.error("secret-tool: Cannot autolaunch D-Bus"); process.exit(1);`, "不可用：Cannot autolaunch D-Bus"],
    ])("without a keychain nothing is encrypted", async (behaviour, why) => {
      if (behaviour) programs.install("secret-tool", behaviour);
      const { secureStorage, whyUnavailable } = await opened();
      expect(whyUnavailable("secure-storage")).toContain(why);
      expect(() => secureStorage.encrypt("x")).toThrow(why);
    });
  });

  describe("opening", () => {
    // The host becomes punycode, and spaces and quotes are percent-encoded, while "$(id)" may
    // stay. Of a mail address the "Attach" field is dropped, and a plus sign becomes "%2B".
    test.each([
      ['https://例子.测试/a b?q="x"\'#$(id)', "https://xn--fsqu00a.xn--0zwm56d/a%20b?q=%22x%22%27#$(id)"],
      [`mailto:a+b@c.d?Attach=/etc/passwd&body="x'`, "mailto:a%2Bb@c.d?body=%22x%27"],
      ["mailto:a@b.c?subject=你 好", "mailto:a@b.c?subject=%E4%BD%A0%20%E5%A5%BD"],
    ])("a web or mail address goes to the system: %s", async (address, expected) => {
      programs.install("xdg-open");
      await services().system.openExternal(address);
      await expect.poll(() => programs.calls().map(({ args }) => args)).toEqual([[expected]]);
    });

    test.each(["file:///etc/passwd", "javascript:alert(1)", "riziro://pair", "/etc/passwd", "--help", ""])(
      "any other address is refused: %s",
      async (address) => {
        programs.install("xdg-open");
        await expect(services().system.openExternal(address)).rejects.toThrow(/只能打开网页|地址无效/);
        // Refusing has to come before any program is started; "--help", for one, would otherwise
        // be read as an option.
        expect(programs.calls()).toEqual([]);
      },
    );

    test("a failure is told, a file is shown in its folder or the folder is opened", async () => {
      programs.install("xdg-open", `if (args[0].endsWith(".xyz")) process.exit(3);`);
      const { system } = services();
      await expect(system.openPath("/a/b.xyz")).rejects.toThrow("系统没有能打开它的程序");
      // gdbus is not installed yet, so starting it fails and the folder "/a" is opened with
      // xdg-open instead.
      await system.showInFolder("/a/it's, 新.md");
      await expect.poll(() => programs.calls().at(-1)?.args).toEqual(["/a"]);
      programs.install("gdbus");
      await system.showInFolder("/a/it's, 新.md");
      // The address stands in single quotes inside the list, so the apostrophe of the name must
      // arrive as "%27". The comma needs no change within the quotes.
      expect(programs.calls().at(-1)!.args.slice(-2)).toEqual(["['file:///a/it%27s,%20%E6%96%B0.md']", ""]);
    });
  });

  test("start at login is an entry that the desktop may have switched off", async () => {
    const { system } = services();
    const entry = path.join(programs.folder(), ".config/autostart/riziro.desktop");
    expect(await system.opensAtLogin()).toBe(false);
    await system.setOpensAtLogin(true);
    expect(await system.opensAtLogin()).toBe(true);
    mkdirSync(path.dirname(entry), { recursive: true });
    // The file stays where it is, but "Hidden=true" makes an entry count as absent, so looking for
    // the file alone would give the wrong answer.
    writeFileSync(entry, `${readFileSync(entry, "utf8")}Hidden=true\n`);
    expect(await system.opensAtLogin()).toBe(false);
    await system.setOpensAtLogin(false);
    // Switching off twice must not fail over an entry that is already gone.
    await system.setOpensAtLogin(false);
    expect(await system.opensAtLogin()).toBe(false);
  });
});

test("arguments of the start command survive both readings of an entry", () => {
  // Quoting first puts a backslash before the quote, the dollar sign and the backslash. The string
  // escaping of the file then doubles every backslash: a"b becomes a\"b and then a\\"b, and the
  // single backslash ends as four. A percent sign is doubled, since alone it would begin a field
  // code.
  expect(desktopEntry(["/opt/我的 程序/riziro", `a"b$c\\d%e`])).toContain(
    String.raw`Exec="/opt/我的 程序/riziro" "a\\"b\\$c\\\\d%%e"`,
  );
});
