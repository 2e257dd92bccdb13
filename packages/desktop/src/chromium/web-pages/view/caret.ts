/**
 * Tells where the person writes, because an input method shows its words there, and when nobody writes anywhere. Of the
 * frames only the one with the focus speaks. A page can exchange all that is seen without a new document: then only the
 * focus moves.
 */
export const caretScript = `
  const withoutText = /^(button|checkbox|color|file|image|radio|range|reset|submit|password)$/;
  const isField = (element) =>
    element instanceof HTMLTextAreaElement || (element instanceof HTMLInputElement && !withoutText.test(element.type));
  const focused = () => {
    let element = document.activeElement;
    while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement;
    return element;
  };

  // No interface says where the caret of a field is, but a point of the field knows its place in the text.
  const caretInField = (field) => {
    const box = field.getBoundingClientRect();
    const style = getComputedStyle(field);
    const size = parseFloat(style.fontSize);
    const line = parseFloat(style.lineHeight) || size * 1.2;
    const inset = (side) => parseFloat(style["border" + side + "Width"]) + parseFloat(style["padding" + side]);
    const left = box.left + inset("Left");
    const right = box.right - inset("Right") - 1;
    const isLine = field instanceof HTMLInputElement;
    const top = isLine ? (box.top + box.bottom - line) / 2 : box.top + inset("Top") - (field.scrollTop % line);
    const place = field.selectionEnd ?? 0;
    const placeAt = (x, y) => {
      const found = document.caretPositionFromPoint?.(x, y, { shadowRoots: [field.getRootNode()].filter((root) => root !== document) });
      return found?.offsetNode === field ? found.offset : undefined;
    };
    for (let y = top; y < box.bottom; y += line) {
      const middle = Math.max(box.top + 1, Math.min(y + line / 2, box.bottom - 1));
      const last = placeAt(right, middle);
      if (last === undefined || (last < place && !isLine && y + line < box.bottom)) continue;
      let [from, to] = [left, right];
      while (to - from > 1) {
        const x = (from + to) / 2;
        if ((placeAt(x, middle) ?? place) < place) from = x;
        else to = x;
      }
      return { x: from, y, width: 1, height: line };
    }
    return { x: left, y: top, width: 1, height: line };
  };
  const caretInText = (element) => {
    const selection = element.getRootNode().getSelection?.() ?? getSelection();
    if (!selection?.rangeCount) return areaOf(element.getBoundingClientRect());
    const range = selection.getRangeAt(0).cloneRange();
    range.collapse(false);
    const [caret] = range.getClientRects();
    if (caret) return areaOf(caret);
    const node = range.endContainer instanceof Element ? range.endContainer : range.endContainer.parentElement;
    const { x, y } = (node ?? element).getBoundingClientRect();
    return { x, y, width: 1, height: parseFloat(getComputedStyle(node ?? element).fontSize) * 1.3 };
  };

  let told = "";
  let isAwaited = false;
  const look = () => {
    if (isAwaited) return;
    isAwaited = true;
    requestAnimationFrame(() => {
      isAwaited = false;
      const element = focused();
      if (!document.hasFocus() || element instanceof HTMLIFrameElement) return (told = "");
      const isWritten = isField(element) || element?.isContentEditable;
      const caret = { isWritten: Boolean(isWritten), ...(isWritten && (isField(element) ? caretInField : caretInText)(element)) };
      const words = JSON.stringify(caret);
      if (words !== told) tell("caret", caret);
      told = words;
    });
  };
  for (const name of ["focus", "blur", "input", "scroll", "mouseup", "keyup", "compositionupdate"]) {
    addEventListener(name, look, { capture: true, passive: true });
  }
  document.addEventListener("selectionchange", look);
  addEventListener("focus", ({ target }) => target instanceof Element && tell("entered", {}), true);
  look();
`;
