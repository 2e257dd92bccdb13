/*
 * Puts all the sample sections on one page, in two columns on wide windows and one on narrow ones.
 * Importing the theme switch already sets the theme class from the address, before anything is
 * rendered.
 */
import { createRoot } from "react-dom/client";
import { NoticeStack } from "../../../src/renderer/ui/notice-stack";
import { Buttons } from "./buttons";
import { Choices } from "./choices";
import { Fields } from "./fields";
import { Floating } from "./floating";
import { Lists } from "./lists";
import { Settings } from "./settings";
import "./styles.css";
import { ThemeSwitch } from "./theme-switch";

// The exclamation mark only satisfies the type checker: without an element "root" in the page,
// createRoot throws and nothing is drawn.
createRoot(document.getElementById("root")!).render(
  <main className="mx-auto flex max-w-300 flex-col gap-10 px-8 py-8">
    <header className="flex items-center justify-between">
      <h1 className="text-title font-semibold">控件</h1>
      <ThemeSwitch />
    </header>
    <div className="grid grid-cols-1 items-start gap-x-10 gap-y-10 lg:grid-cols-2">
      <div className="flex min-w-0 flex-col gap-10">
        <Buttons />
        <Fields />
        <Choices />
      </div>
      <div className="flex min-w-0 flex-col gap-10">
        <Settings />
        <Lists />
        <Floating />
      </div>
    </div>
    <NoticeStack />
  </main>,
);
