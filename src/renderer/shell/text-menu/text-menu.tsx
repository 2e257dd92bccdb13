/*
 * Opens a menu of editing commands where the right click fell. TextMenu listens on the window and
 * writes the place, the focused element and the commands into a Request, which OpenMenu draws in a
 * portal on the body. The request is a snapshot: which commands are enabled is settled at the
 * click and not looked at again. Choosing an entry closes the menu first and then runs the command
 * on the element that had the focus.
 */
import { useStore } from "jotai";
import { Fragment, useEffect, useEffectEvent, useId, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { isMac } from "../../lib/platform";
import { toast } from "../../lib/toast";
import { menuRow, menuSurface } from "../../ui/menu";
import { placeBeside } from "../../ui/place-beside";
import { isEditable } from "../../state/keys";
import { canQuoteAt } from "../../timeline";
import {
  canRun,
  commandsFor,
  hasSelectedText,
  run,
  selectionStart,
  textCommands,
  type TextCommand,
} from "./text-commands";

interface Request {
  at: { left: number; top: number };
  /**
   * What had the focus at the click, or the body; not necessarily what was clicked.
   */
  field: HTMLElement;
  groups: TextCommand[][];
  /**
   * Flat and in the order of the menu. The arrow keys walk this list, and so pass over disabled
   * entries.
   */
  enabled: TextCommand[];
}

/** Answers every right click for which no view has a menu of its own, so that the browser's never shows. */
export function TextMenu() {
  const store = useStore();
  const [request, setRequest] = useState<Request | null>(null);

  useEffect(() => {
    function onContextMenu(event: MouseEvent): void {
      // Listeners further down run before this one on the window, so a view with its own menu has
      // already called preventDefault.
      if (event.defaultPrevented) return;
      event.preventDefault();
      const field = document.activeElement instanceof HTMLElement ? document.activeElement : document.body;
      // Both the clicked place and the focused element must be editable. A click on plain text
      // while a field elsewhere has the focus therefore offers no editing.
      const groups = commandsFor({
        isEditable: isEditable(event.target) && isEditable(field),
        hasSelection: hasSelectedText(),
        isQuotable: canQuoteAt(store, selectionStart()),
        isMac: isMac(),
      });
      const enabled = groups.flat().filter((command) => canRun(command, field));
      const at = { left: event.clientX, top: event.clientY };
      // Null also takes away a menu that is still open from an earlier click.
      setRequest(groups.length > 0 ? { at, field, groups, enabled } : null);
    }
    window.addEventListener("contextmenu", onContextMenu);
    return () => window.removeEventListener("contextmenu", onContextMenu);
  }, [store]);

  return request && createPortal(<OpenMenu {...request} onClose={() => setRequest(null)} />, document.body);
}

/**
 * Unlike other menus it never takes the focus: a field that lost it would hide its selection, and some save and close.
 * So it hears keys and presses before anybody else, a dialog around the field included.
 */
function OpenMenu({ at, field, groups, enabled, onClose }: Request & { onClose(): void }) {
  const id = useId();
  const store = useStore();
  const menu = useRef<HTMLDivElement>(null);
  const [pointed, setPointed] = useState<TextCommand>();

  function choose(command: TextCommand | undefined): void {
    // Enter with nothing pointed at and a click on a disabled entry end here, and the menu stays
    // open.
    if (!command || !enabled.includes(command)) return;
    onClose();
    run(command, field, store).catch((error: unknown) => {
      console.error("[右键菜单] 操作失败:", error);
      toast.error(`${textCommands[command]}失败`);
    });
  }

  // The arrows, Enter and Escape are kept from the field. Any other key closes the menu and still
  // reaches the field, so typing goes on.
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    // With three enabled entries and none pointed at, place is -1: down gives index 0, and up
    // gives at(-1), the last. Down from index 2 wraps to 0, and up from 0 to the last. A disabled
    // entry under the pointer counts as none.
    const place = pointed ? enabled.indexOf(pointed) : -1;
    if (event.key === "ArrowDown") setPointed(enabled[(place + 1) % enabled.length]);
    else if (event.key === "ArrowUp") setPointed(enabled.at(Math.max(place, 0) - 1));
    else if (event.key === "Enter") choose(pointed);
    else if (event.key === "Escape") onClose();
    else return onClose();
    event.preventDefault();
    event.stopImmediatePropagation();
  });
  // A press inside goes no further than this listener, but the click that follows still reaches
  // the entry. A press elsewhere closes the menu and takes its usual course.
  const onPointerDown = useEffectEvent((event: PointerEvent) => {
    if (menu.current?.contains(event.target as Node)) event.stopImmediatePropagation();
    else onClose();
  });
  const close = useEffectEvent(onClose);

  useEffect(() => {
    // One signal removes all the listeners at once. They are added only on mounting; the effect
    // events let them see the latest props and state.
    const end = new AbortController();
    const first = { capture: true, signal: end.signal };
    window.addEventListener("keydown", (event) => onKeyDown(event), first);
    window.addEventListener("pointerdown", (event) => onPointerDown(event), first);
    // The menu is fixed to a point in the window and would be out of place after scrolling or
    // resizing. Because of the capture, blur is also heard when an element within the page loses
    // the focus.
    for (const name of ["wheel", "blur", "resize"]) window.addEventListener(name, () => close(), first);
    return () => end.abort();
  }, []);

  // Screen readers follow the focus, which stays in the field.
  useEffect(() => {
    if (!pointed) return;
    const marks = Object.entries({ "aria-controls": id, "aria-activedescendant": `${id}-${pointed}` });
    // The field may use these attributes itself, so its values are put back, and null means there
    // was none. The cleanup runs before the effect for the next entry, so what is read here is
    // never the menu's own mark.
    const before = marks.map(([name]) => [name, field.getAttribute(name)] as const);
    for (const [name, value] of marks) field.setAttribute(name, value);
    return () => {
      for (const [name, value] of before) {
        if (value === null) field.removeAttribute(name);
        else field.setAttribute(name, value);
      }
    };
  }, [field, id, pointed]);

  // This function is new on every render, so React calls it again with null and then with the
  // element: the menu is measured and placed after each render, before it is painted.
  function place(element: HTMLDivElement | null): void {
    menu.current = element;
    if (!element) return;
    const { offsetWidth: width, offsetHeight: height } = element;
    const room = { width: window.innerWidth, height: window.innerHeight };
    const { left, top } = placeBeside({ ...at, width, height: 0 }, { width, height }, room, "bottom");
    Object.assign(element.style, { left: `${left}px`, top: `${top}px` });
  }

  // Preventing the default of mousedown is what leaves the focus and the selection in the field
  // while an entry is clicked.
  return (
    <div
      ref={place}
      id={id}
      role="menu"
      aria-label="编辑"
      onMouseDown={(event) => event.preventDefault()}
      onContextMenu={(event) => event.preventDefault()}
      onPointerLeave={() => setPointed(undefined)}
      className={`${menuSurface} pointer-events-auto fixed w-max animate-appear`}
    >
      {groups.map((commands, index) => (
        <Fragment key={commands[0]}>
          {index > 0 && <div role="separator" className="-mx-1 my-1 h-px bg-border" />}
          {commands.map((command) => (
            <div
              key={command}
              id={`${id}-${command}`}
              role="menuitem"
              aria-disabled={!enabled.includes(command)}
              data-disabled={enabled.includes(command) ? undefined : ""}
              data-highlighted={command === pointed ? "" : undefined}
              onPointerMove={() => setPointed(command)}
              onClick={() => choose(command)}
              className={menuRow}
            >
              {textCommands[command]}
            </div>
          ))}
        </Fragment>
      ))}
    </div>
  );
}
