/** What is copied and what is selected. On X11 nothing of it lies anywhere: whoever has copied hands it out when asked. */
import type { PropertyValue, ScreenEvent, SelectionNotify } from "x11";
import type { ScreenServer } from "./connection";

/** Copied content in all its forms, by their names. */
export type Copied = ReadonlyMap<number, PropertyValue>;

export interface Selections {
  readonly clipboard: number;
  /** What is marked with the mouse; terminals paste it. */
  readonly primary: number;
  read(selection: number): Promise<Copied>;
  /** From now on others get this when they paste. */
  offer(selection: number, copied: Copied): Promise<void>;
  textAs(text: string): Copied;
  /** Somebody has taken what we offer in a form that says more than which forms there are. */
  onTaken(listener: () => void): void;
  /** Others have copied something since: nobody asks us any more. */
  readonly isOver: Promise<void>;
}

const propertyChange = 0x400000;
const inputOnly = 2;
const answerMs = 700;
/** One request to the server holds no more. */
const largestBytes = 12 * 1024 * 1024;
const wholeLength = 0x1fffffff;

export async function openSelections(server: ScreenServer): Promise<Selections> {
  const { client, root, ask, atom } = server;
  const [clipboard, primary, targets, incremental, place, utf8, atomType] = (await Promise.all(
    ["CLIPBOARD", "PRIMARY", "TARGETS", "INCR", "RIZIRO_SELECTION", "UTF8_STRING", "ATOM"].map(atom),
  )) as [number, number, number, number, number, number, number];
  const textForms = await Promise.all(["UTF8_STRING", "text/plain;charset=utf-8", "text/plain", "TEXT"].map(atom));
  const png = await atom("image/png");
  const window = client.AllocID();
  client.CreateWindow(window, root, 0, 0, 1, 1, 0, 0, inputOnly, 0, { eventMask: propertyChange });

  const offered = new Map<number, Copied>();
  const over = Promise.withResolvers<void>();
  const waiting = new Set<(event: ScreenEvent) => void>();
  let taken = () => {};

  client.on("event", (event) => {
    for (const hear of [...waiting]) hear(event);
    if (event.name === "SelectionClear") {
      offered.delete(event.selection);
      if (offered.size === 0) over.resolve();
    }
    if (event.name !== "SelectionRequest") return;
    const copied = offered.get(event.selection);
    const content = event.target === targets ? formsOf(copied) : copied?.get(event.target);
    // Old programs name no property and mean the one with the name of the form.
    const property = content ? event.property || event.target : 0;
    if (content) {
      const { type, format, data } = content;
      client.ChangeProperty(0, event.requestor, property, type, format, data);
    }
    const { requestor, selection, target, time } = event;
    client.SendEvent(requestor, 0, 0, { name: "SelectionNotify", requestor, selection, target, time, property });
    if (content && event.target !== targets) taken();
  });

  function formsOf(copied: Copied | undefined): PropertyValue | undefined {
    if (!copied) return undefined;
    const names = Buffer.alloc(4 * (copied.size + 1));
    [targets, ...copied.keys()].forEach((form, index) => names.writeUInt32LE(form, index * 4));
    return { type: atomType, format: 32, data: names };
  }

  function next<Event extends ScreenEvent>(
    isMeant: (event: ScreenEvent) => event is Event,
  ): Promise<Event | undefined> {
    return new Promise((resolve) => {
      const end = (event?: Event) => {
        waiting.delete(hear);
        clearTimeout(timer);
        resolve(event);
      };
      const hear = (event: ScreenEvent) => isMeant(event) && end(event);
      const timer = setTimeout(end, answerMs);
      waiting.add(hear);
    });
  }

  const takeProperty = () =>
    ask<PropertyValue>((answer) => client.GetProperty(1, window, place, 0, 0, wholeLength, answer));

  async function convert(selection: number, form: number): Promise<PropertyValue | undefined> {
    const answered = next(
      (event): event is SelectionNotify => event.name === "SelectionNotify" && event.target === form,
    );
    client.ConvertSelection(window, selection, form, place);
    if (!(await answered)?.property) return undefined;
    const isNews = (event: ScreenEvent): event is Extract<ScreenEvent, { name: "PropertyNotify" }> =>
      event.name === "PropertyNotify" && event.wid === window && event.atom === place && event.state === 0;
    let news = next(isNews);
    const content = await takeProperty();
    if (content.type !== incremental) return content;
    // What is large comes in pieces, each of which is fetched before the next one is sent.
    const pieces: Buffer[] = [];
    for (let bytes = 0; await news;) {
      news = next(isNews);
      const piece = await takeProperty();
      if (piece.data.length === 0) return { ...piece, data: Buffer.concat(pieces) };
      if ((bytes += piece.data.length) <= largestBytes) pieces.push(Buffer.from(piece.data));
      else return undefined;
    }
    return undefined;
  }

  return {
    clipboard,
    primary,
    isOver: over.promise,
    onTaken: (listener) => void (taken = listener),

    async read(selection) {
      const copied = new Map<number, PropertyValue>();
      if (!(await ask<number>((answer) => client.GetSelectionOwner(selection, answer)))) return copied;
      const list = await convert(selection, targets);
      const forms = Array.from({ length: (list?.data.length ?? 0) / 4 }, (_, index) =>
        list!.data.readUInt32LE(index * 4),
      );
      const names = await Promise.all(
        forms.map((form) => ask<string>((answer) => client.GetAtomName(form, answer)).catch(() => "")),
      );
      for (const [index, form] of forms.entries()) {
        const name = names[index]!;
        // These are questions and no content. Of a picture one form is enough: the others are made out of it.
        if (/^(TARGETS|MULTIPLE|TIMESTAMP|SAVE_TARGETS|DELETE|INSERT_\w+)$/.test(name)) continue;
        if (name.startsWith("image/") && forms.includes(png) && form !== png) continue;
        const content = await convert(selection, form);
        if (content && content.data.length <= largestBytes)
          copied.set(form, { ...content, data: Buffer.from(content.data) });
      }
      return copied;
    },

    async offer(selection, copied) {
      offered.set(selection, copied);
      client.SetSelectionOwner(window, selection);
      await client.sync();
    },

    textAs(text) {
      const data = Buffer.from(text);
      const forms = textForms.map((form): [number, PropertyValue] => [form, { type: utf8, format: 8, data }]);
      return new Map(forms);
    },
  };
}
