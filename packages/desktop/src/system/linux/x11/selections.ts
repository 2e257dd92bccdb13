/** What is copied and what is selected. On X11 nothing of it lies anywhere: whoever has copied hands it out when asked. */
import type { PropertyValue, ScreenEvent, SelectionNotify, SelectionRequest } from "x11";
import type { ScreenServer } from "./connection";

/** Copied content in all its forms, by their names. */
type Copied = ReadonlyMap<number, PropertyValue>;

export interface Selections {
  readonly clipboard: number;
  /** What is marked with the mouse; terminals paste it. */
  readonly primary: number;
  /** A window of the program that hands it out; 0 when nobody does. */
  ownerOf(selection: number): Promise<number>;
  /** As much as its program gives in a moment, which may be nothing. */
  read(selection: number): Promise<Copied>;
  /** From now on others get this when they paste. */
  offer(selection: number, copied: Copied): Promise<void>;
  /** Offers what there was before, unless somebody has copied something since. */
  giveBack(selection: number, copied: Copied): Promise<void>;
  textAs(text: string): Copied;
  /** A program has taken what we offer, in a form that says more than which forms there are. */
  onTaken(listener: (window: number) => void): void;
  /** Resolves when others have copied something since: nobody asks us any more. */
  readonly isOver: Promise<void>;
}

const propertyChange = 0x400000;
const inputOnly = 2;
/** Office programs make each of their twenty forms when asked for it, and one that hangs answers nothing. */
const readMs = 600;
const largestBytes = 12 * 1024 * 1024;
/** A request to the server holds no more than 256 KiB. */
const pieceBytes = 128 * 1024;
const wholeLength = 0x1fffffff;

/** With these most of what was copied is kept; the others are asked for while there is time. */
const usefulForms = [
  "UTF8_STRING",
  "text/plain;charset=utf-8",
  "text/html",
  "image/png",
  "text/uri-list",
  "x-special/gnome-copied-files",
  "STRING",
];
/** Targets that are questions and no content. */
const questions = /^(TARGETS|MULTIPLE|TIMESTAMP|SAVE_TARGETS|DELETE|INSERT_\w+)$/;

export async function openSelections(server: ScreenServer): Promise<Selections> {
  const { client, root, ask, atom } = server;
  const [clipboard, primary, targets, incremental, utf8, atomType] = (await Promise.all(
    ["CLIPBOARD", "PRIMARY", "TARGETS", "INCR", "UTF8_STRING", "ATOM"].map(atom),
  )) as [number, number, number, number, number, number];
  const textForms = await Promise.all(["UTF8_STRING", "text/plain;charset=utf-8", "text/plain", "TEXT"].map(atom));
  const window = client.AllocID();
  client.CreateWindow(window, root, 0, 0, 1, 1, 0, 0, inputOnly, 0, { eventMask: propertyChange });

  const offered = new Map<number, Copied>();
  const over = Promise.withResolvers<void>();
  const waiting = new Set<(event: ScreenEvent) => void>();
  let taken: (window: number) => void = () => {};

  client.on("event", (event) => {
    for (const hear of [...waiting]) hear(event);
    if (event.name === "SelectionClear") {
      offered.delete(event.selection);
      if (offered.size === 0) over.resolve();
    }
    if (event.name === "SelectionRequest") handOut(event);
  });

  function handOut({ requestor, selection, target, time, property: wanted }: SelectionRequest): void {
    const copied = offered.get(selection);
    const content = target === targets ? formsOf(copied) : copied?.get(target);
    // Old programs name no property and mean the one with the name of the form.
    const property = content ? wanted || target : 0;
    for (let from = 0; content && (from === 0 || from < content.data.length); from += pieceBytes) {
      const piece = content.data.subarray(from, from + pieceBytes);
      client.ChangeProperty(from === 0 ? 0 : 2, requestor, property, content.type, content.format, piece);
    }
    client.SendEvent(requestor, 0, 0, { name: "SelectionNotify", requestor, selection, target, time, property });
    if (content && target !== targets) taken(requestor);
  }

  function formsOf(copied: Copied | undefined): PropertyValue | undefined {
    if (!copied) return undefined;
    const names = Buffer.alloc(4 * (copied.size + 1));
    [targets, ...copied.keys()].forEach((form, index) => names.writeUInt32LE(form, index * 4));
    return { type: atomType, format: 32, data: names };
  }

  function next<Event extends ScreenEvent>(
    isMeant: (event: ScreenEvent) => event is Event,
    end: number,
  ): Promise<Event | undefined> {
    return new Promise((resolve) => {
      const finish = (event?: Event) => {
        waiting.delete(hear);
        clearTimeout(timer);
        resolve(event);
      };
      const hear = (event: ScreenEvent) => isMeant(event) && finish(event);
      const timer = setTimeout(finish, end - performance.now());
      waiting.add(hear);
    });
  }

  /** Each selection arrives in the property with its own name: a late answer disturbs nobody. */
  async function convert(selection: number, form: number, end: number): Promise<PropertyValue | undefined> {
    const take = () =>
      ask<PropertyValue>((answer) => client.GetProperty(1, window, selection, 0, 0, wholeLength, answer));
    const answered = next(
      (event): event is SelectionNotify =>
        event.name === "SelectionNotify" && event.selection === selection && event.target === form,
      end,
    );
    client.ConvertSelection(window, selection, form, selection);
    if (!(await answered)?.property) return undefined;
    const isNews = (event: ScreenEvent): event is Extract<ScreenEvent, { name: "PropertyNotify" }> =>
      event.name === "PropertyNotify" && event.wid === window && event.atom === selection && event.state === 0;
    let news = next(isNews, end);
    const content = await take();
    if (content.type !== incremental) return content;
    // Large content comes in pieces, each of which is fetched before the next one is sent.
    const pieces: Buffer[] = [];
    for (let bytes = 0; await news;) {
      news = next(isNews, end);
      const piece = await take();
      if (piece.data.length === 0) return { ...piece, data: Buffer.concat(pieces) };
      if ((bytes += piece.data.length) <= largestBytes) pieces.push(Buffer.from(piece.data));
      else return undefined;
    }
    return undefined;
  }

  const ownerOf = (selection: number) => ask<number>((answer) => client.GetSelectionOwner(selection, answer));

  async function offer(selection: number, copied: Copied): Promise<void> {
    offered.set(selection, copied);
    client.SetSelectionOwner(window, selection);
    await client.sync();
  }

  return {
    clipboard,
    primary,
    ownerOf,
    offer,
    isOver: over.promise,
    onTaken: (listener) => void (taken = listener),

    async read(selection) {
      const copied = new Map<number, PropertyValue>();
      if (!(await ownerOf(selection))) return copied;
      const end = performance.now() + readMs;
      const { data } = (await convert(selection, targets, end)) ?? { data: Buffer.alloc(0) };
      const forms = await Promise.all(
        Array.from({ length: data.length / 4 }, async (_, index) => {
          const form = data.readUInt32LE(index * 4);
          return { form, name: await ask<string>((answer) => client.GetAtomName(form, answer)).catch(() => "") };
        }),
      );
      const rank = ({ name }: { name: string }) => (usefulForms.indexOf(name) + 1 || usefulForms.length + 1) - 1;
      const hasPng = forms.some(({ name }) => name === "image/png");
      for (const { form, name } of forms.toSorted((one, other) => rank(one) - rank(other))) {
        // Of a picture one form is enough: the others are made out of it.
        if (questions.test(name) || (hasPng && name.startsWith("image/") && name !== "image/png")) continue;
        if (performance.now() >= end) break;
        const content = await convert(selection, form, end);
        if (content && content.data.length <= largestBytes)
          copied.set(form, { ...content, data: Buffer.from(content.data) });
      }
      return copied;
    },

    async giveBack(selection, copied) {
      if (copied.size > 0 && offered.has(selection)) await offer(selection, copied);
    },

    textAs(text) {
      const data = Buffer.from(text);
      const forms = textForms.map((form): [number, PropertyValue] => [form, { type: utf8, format: 8, data }]);
      return new Map(forms);
    },
  };
}
