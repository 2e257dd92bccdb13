import { matchesShortcut, parseAccelerator, type Accelerator } from "./accelerator";
import { isEditable } from "../../../lib/focusable";
import { isStillAt, notePlace, type NotedPlace } from "../../../lib/hands";
import { isForShell, isInOverlay, isOwnKey } from "../key-target";
import { shortcuts, type Shortcut, type ShortcutId } from "./shortcut-table";

/** The user's own keys by shortcut; null is a shortcut without a key. */
type OwnAccelerators = Readonly<Partial<Record<ShortcutId, string | null>>>;

interface Surroundings {
  /** Replaces keys of the table, where they depend on what else is set up. */
  usual?: Readonly<Partial<Record<ShortcutId, string>>>;
  /** Shortcuts that are not set up yet: their keys are in nobody's way. */
  resting?: readonly ShortcutId[];
}

interface Handler {
  run(): void;
  isExclusive: boolean;
}

/** A press for a part of the window that is still being drawn. */
interface EarlyPress {
  id: ShortcutId;
  place: NotedPlace;
  at: number;
}

/** A window can be used a second before its open tab is there, and on a busy machine some more. */
const LONGEST_DRAWING_MS = 5_000;

export interface ShortcutDispatcher {
  /**
   * Says what a shortcut does, until the returned function is called. Of several handlers all run, unless one is
   * exclusive: then only the newest of those. Where a dialog or a menu has the focus only exclusive ones count. Whoever has
   * just pressed the keys and waits for the view gets what they wanted.
   */
  on(id: ShortcutId, run: () => void, options?: { exclusive?: boolean }): () => void;
  dispatch(event: KeyboardEvent): void;
  /** No shortcut does anything until the returned function is called. */
  suspend(): () => void;
  useOwnAccelerators(own: OwnAccelerators, surroundings?: Surroundings): void;
  /** The keys of the table, or what has replaced them. */
  usualKeysOf(id: ShortcutId): string;
  /** The keys of a shortcut as people write them, "Ctrl+N" for example. Undefined when it has none. */
  keysOf(id: ShortcutId): string | undefined;
  /** The other shortcut that already has these keys. */
  shortcutWith(keys: string, except: ShortcutId): ShortcutId | undefined;
}

const table = Object.entries(shortcuts) as [ShortcutId, Shortcut][];

export function createShortcutDispatcher(isMac: boolean): ShortcutDispatcher {
  const handlers = new Map<ShortcutId, Handler[]>();
  let suspensions = 0;
  let early: EarlyPress | undefined;
  let own: OwnAccelerators = {};
  let { usual = {}, resting = [] }: Surroundings = {};
  const usualKeysOf = (id: ShortcutId) => usual[id] ?? shortcuts[id][isMac ? "mac" : "other"];
  const keysOf = (id: ShortcutId) => (own[id] === undefined ? usualKeysOf(id) : own[id]) || undefined;
  let bindings = parseAll();

  function parseAll(): { id: ShortcutId; definition: Shortcut; accelerator: Accelerator }[] {
    return table.flatMap(([id, definition]) => {
      const keys = keysOf(id);
      return keys ? [{ id, definition, accelerator: parseAccelerator(keys, isMac) }] : [];
    });
  }

  /** What happens now, if anything does. */
  function handlersOf(id: ShortcutId | undefined, target: EventTarget | null): readonly Handler[] {
    const registered = (id && handlers.get(id)) ?? [];
    const exclusive = registered.findLast(({ isExclusive }) => isExclusive);
    if (exclusive) return [exclusive];
    return isInOverlay(target) ? [] : registered;
  }

  function catchUp(): void {
    if (!early) return;
    const { id, place, at } = early;
    early = undefined;
    if (suspensions > 0 || !isStillAt(place) || performance.now() - at > LONGEST_DRAWING_MS) return;
    for (const { run } of handlersOf(id, document.activeElement)) run();
  }

  return {
    keysOf,
    usualKeysOf,

    on(id, run, { exclusive = false } = {}) {
      const handler = { run, isExclusive: exclusive };
      handlers.set(id, [...(handlers.get(id) ?? []), handler]);
      // What is drawn together with it may want the key for itself.
      if (early?.id === id) queueMicrotask(catchUp);
      return () =>
        void handlers.set(
          id,
          handlers.get(id)!.filter((each) => each !== handler),
        );
    },

    dispatch(event) {
      early = undefined;
      if (suspensions > 0 || event.isComposing || isForShell(event) || isOwnKey(event)) return;
      const isInText = isEditable(event.target);
      // A web page uses such keys itself, and only its loading is stopped from here.
      const isInWebPage = event.target instanceof Element && event.target.closest("[data-web-view]") !== null;
      const isPassedOver = (id: ShortcutId) => isInText || (isInWebPage && id !== "browser-stop");
      const binding = bindings.find(
        ({ id, definition, accelerator }) =>
          !(definition.skipInEditable && isPassedOver(id)) && matchesShortcut(event, accelerator),
      );
      const meant = handlersOf(binding?.id, event.target);
      if (meant.length === 0) {
        if (binding?.definition.waitsForTab) early = { id: binding.id, place: notePlace(), at: performance.now() };
        return;
      }
      event.preventDefault();
      event.stopPropagation();
      // A key that is held down does a thing once.
      if (event.repeat) return;
      for (const { run } of meant) run();
    },

    suspend() {
      suspensions++;
      let isOver = false;
      return () => {
        if (!isOver) suspensions--;
        isOver = true;
      };
    },

    shortcutWith(keys, except) {
      const wanted = JSON.stringify(parseAccelerator(keys, isMac));
      const givesWay = ({ id, definition }: (typeof bindings)[number]) =>
        resting.includes(id) || (definition.yieldsTo === except && own[id] === undefined);
      return bindings.find(
        (each) => each.id !== except && JSON.stringify(each.accelerator) === wanted && !givesWay(each),
      )?.id;
    },

    useOwnAccelerators(next, surroundings = {}) {
      own = next;
      ({ usual = {}, resting = [] } = surroundings);
      bindings = parseAll();
    },
  };
}
