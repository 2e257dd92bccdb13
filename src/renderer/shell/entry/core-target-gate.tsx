import { useEffect, useState, type ReactNode } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { waitForCoreTargetStartup } from "./core-target-startup";

/** Asked before anything is drawn, like the settings, so that the whole window can come at once. */
const settled = waitForCoreTargetStartup(desktopAPI);
let isSettled = false;
void settled.then(() => (isSettled = true));

/** Holds its children back while a remote Core is being restored, so that none of them loads data from the wrong one. */
export function CoreTargetGate({ children }: { children: ReactNode }) {
  const [isOpen, setIsOpen] = useState(isSettled);
  useEffect(() => void settled.then(() => setIsOpen(true)), []);
  return isOpen && children;
}
