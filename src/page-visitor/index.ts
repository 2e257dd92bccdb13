import type { ElementVisitor, PageVisitor } from "@riziro/shared/page-visitor";
import { clickOn, domAction } from "./dom-action";
import { fieldKind, focus, holdsEdits, holdsText, write } from "./fields";
import { endFind, find, showMatch } from "./find";
import { fingerprint } from "./fingerprint";
import { extract, holds, scroll } from "./reading";

const page: PageVisitor = { domAction, endFind, extract, find, fingerprint, holds, holdsEdits, scroll, showMatch };

const elementVisitorOf = (element: Element): ElementVisitor => ({
  isThere: () => element.isConnected,
  clickOn: () => clickOn(element),
  fieldKind: () => fieldKind(element),
  focus: () => focus(element),
  holds: (text) => holdsText(element, text),
  write: (text) => write(element, text),
});

Object.assign(globalThis, { riziro: { page, elementVisitorOf } });
