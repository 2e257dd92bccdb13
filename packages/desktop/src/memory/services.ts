/*
 * Replaces dialogs, clipboard, secure storage, system services and notices with objects that live
 * in memory. Except for the notices, they share the `missing` map, which is read at the time of
 * each call, so an ability can disappear while the desktop runs. Where `need` guards a method, it
 * comes before any recording or change, so a refused call leaves no trace. Tests prepare answers
 * and read the records through the members that the memory interfaces add.
 */
import { randomBytes } from "node:crypto";
import {
  UnavailableError,
  type Ability,
  type Clipboard,
  type Dialogs,
  type Notice,
  type NoticeEnd,
  type Notices,
  type SecureStorage,
  type SystemServices,
} from "../runtime";
import { externalAddress } from "../system/external-address";
import { messageButtons } from "../system/message-buttons";
import { sealingKeyBytes, sealText, unsealText } from "../system/sealed-text";

/** Abilities that this desktop lacks, each with its sentence. Tests change it at any time. */
export type MissingAbilities = Map<Ability, string>;

/**
 * Compares with undefined, so the mere presence of a sentence refuses, whatever it says. It throws
 * at once: the async methods turn that into a rejection, but `encrypt` and `decrypt` throw
 * straight at their caller.
 */
function need(missing: MissingAbilities, ability: Ability): void {
  const why = missing.get(ability);
  if (why !== undefined) throw new UnavailableError(ability, why);
}

type DialogName = keyof Dialogs;
type DialogOptions<Name extends DialogName> = Parameters<Dialogs[Name]>[0];
type DialogAnswer<Name extends DialogName> = Awaited<ReturnType<Dialogs[Name]>>;

export interface MemoryDialogs extends Dialogs {
  /** The user's answer to the next dialog of this kind. A dialog without a prepared answer is cancelled. */
  answerNext<Name extends DialogName>(name: Name, answer: DialogAnswer<Name>): void;
  /** What the dialogs of this kind asked, oldest first. */
  asked<Name extends DialogName>(name: Name): DialogOptions<Name>[];
}

export function createMemoryDialogs(missing: MissingAbilities): MemoryDialogs {
  // Answers of all kinds wait in one list, and each is used once.
  const answers: { name: DialogName; answer: unknown }[] = [];
  const asked: { name: DialogName; options: unknown }[] = [];

  // Takes the oldest prepared answer of the same name and leaves the others in place. With answers
  // for `openFiles`, `saveFile` and `openFiles` waiting, a `saveFile` dialog takes the one at
  // index 1; the next `saveFile` finds none and gets `cancelled`.
  function show<Name extends DialogName>(
    name: Name,
    options: DialogOptions<Name>,
    cancelled: DialogAnswer<Name>,
  ): DialogAnswer<Name> {
    // Messages are shown even when file dialogs are missing.
    if (name !== "showMessage") need(missing, "file-dialogs");
    asked.push({ name, options });
    const index = answers.findIndex((prepared) => prepared.name === name);
    return index < 0 ? cancelled : (answers.splice(index, 1)[0]!.answer as DialogAnswer<Name>);
  }

  return {
    openFiles: async (options) => show("openFiles", options, []),
    saveFile: async (options) => show("saveFile", options, undefined),
    // A cancelled message still needs a button as its answer, so `messageButtons` works out which
    // one stands for cancelling.
    showMessage: async (options) => show("showMessage", options, messageButtons(options).cancelButton),
    answerNext: (name, answer) => void answers.push({ name, answer }),
    asked: (name) => asked.filter((dialog) => dialog.name === name).map((dialog) => dialog.options) as never,
  };
}

export interface MemoryClipboard extends Clipboard {
  /**
   * Plain writable fields: tests can fill or read the clipboard directly, without the check for
   * abilities that the methods make.
   */
  text: string;
  image: Uint8Array | undefined;
}

export function createMemoryClipboard(missing: MissingAbilities): MemoryClipboard {
  const clipboard: MemoryClipboard = {
    text: "",
    image: undefined,
    async readText() {
      need(missing, "clipboard");
      return clipboard.text;
    },
    async writeText(text) {
      need(missing, "clipboard");
      clipboard.text = text;
      // Text and image replace each other, as in `writeImage`; otherwise a reader could find an
      // old image beside new text.
      clipboard.image = undefined;
    },
    async writeImage(png) {
      need(missing, "clipboard-images");
      clipboard.text = "";
      // Stores a copy, so that a caller who reuses its buffer does not change the clipboard
      // afterwards.
      clipboard.image = Uint8Array.from(png);
    },
  };
  return clipboard;
}

/** Encrypts for real, with a key that lives as long as this desktop. */
export function createMemorySecureStorage(missing: MissingAbilities): SecureStorage {
  // Made once for each storage and kept only in this closure, so `encrypt` and `decrypt` of the
  // same object share it.
  const key = randomBytes(sealingKeyBytes);
  return {
    isAvailable: () => !missing.has("secure-storage"),
    whyUnavailable: () => missing.get("secure-storage"),
    isWaiting: () => false,
    encrypt(text) {
      need(missing, "secure-storage");
      return sealText(key, text);
    },
    decrypt(bytes) {
      need(missing, "secure-storage");
      return unsealText(key, bytes);
    },
  };
}

export interface MemorySystem extends SystemServices {
  /** Everything that was handed to the system, oldest first. */
  readonly opened: {
    by: "openExternal" | "openPath" | "openInEditor" | "showInFolder" | "moveToTrash";
    target: string;
  }[];
  badge: number;
  /** What was put into other programs, oldest first. */
  readonly pasted: string[];
}

export function createMemorySystem(missing: MissingAbilities): MemorySystem {
  const opened: MemorySystem["opened"] = [];
  let opensAtLogin = false;
  // The methods name `system` instead of `this`, so they also work when they are passed on alone.
  const system: MemorySystem = {
    opened,
    badge: 0,
    pasted: [],
    async pasteText(text) {
      need(missing, "paste-text");
      system.pasted.push(text);
    },
    microphoneAccess: async () => "granted",
    async openExternal(address) {
      // Records what `externalAddress` returns, not the raw argument. If it throws, the promise
      // rejects and nothing is recorded.
      opened.push({ by: "openExternal", target: externalAddress(address) });
    },
    async openPath(target) {
      opened.push({ by: "openPath", target });
    },
    async showInFolder(target) {
      opened.push({ by: "showInFolder", target });
    },
    async moveToTrash(target) {
      opened.push({ by: "moveToTrash", target });
    },
    installedEditors: async () => [{ name: "Zed", appPath: "/usr/bin/zed" }],
    // The record keeps the target alone; the first argument leaves no trace in `opened`.
    async openInEditor(_, target) {
      opened.push({ by: "openInEditor", target });
    },
    defaultApplicationFor: async () => undefined,
    programsHolding: async () => [],
    followDisksOf() {},
    async opensAtLogin() {
      return opensAtLogin;
    },
    async setOpensAtLogin(enabled) {
      need(missing, "open-at-login");
      opensAtLogin = enabled;
    },
    async installLauncher() {
      // Installs nothing: success means only that the ability is not listed as missing.
      need(missing, "link-scheme");
    },
    async showBadge(count) {
      need(missing, "badge");
      system.badge = count;
    },
  };
  return system;
}

export interface MemoryNotices extends Notices {
  /** Oldest first. `end` is what the user does with one. */
  readonly shown: (Notice & { end(how: NoticeEnd): void })[];
}

export function createMemoryNotices(): MemoryNotices {
  const shown: MemoryNotices["shown"] = [];
  return {
    shown,
    // The promise stays pending until a test calls `end` on the record or the signal withdraws the
    // notice. The first of the two decides, since a settled promise ignores later calls.
    show: (_, notice, withdrawn) =>
      new Promise((end) => {
        // `end` is the promise's own resolve function. The record stays in `shown` after the
        // notice has ended.
        shown.push({ ...notice, end });
        withdrawn?.addEventListener("abort", () => end("closed"));
      }),
  };
}
