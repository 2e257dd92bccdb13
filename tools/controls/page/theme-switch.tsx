/*
 * Switches the page between light and dark through a class on the root element, which starts out
 * from the theme in the address.
 */
import { useState } from "react";
import { SegmentedChoice } from "../../../src/renderer/ui/segmented-choice";

const root = document.documentElement;
// Runs on import, so the class is there before the first render. Only "?theme=dark" sets it;
// another value or none removes it.
root.classList.toggle("dark", new URLSearchParams(location.search).get("theme") === "dark");

export function ThemeSwitch() {
  // Reads the class rather than the address, so the control starts on what the page really shows.
  const [theme, setTheme] = useState(root.classList.contains("dark") ? "dark" : "light");
  return (
    <SegmentedChoice
      aria-label="外观"
      options={[
        { value: "light", label: "浅色" },
        { value: "dark", label: "深色" },
      ]}
      value={theme}
      onChange={(next) => {
        // The class changes the page, the state below only the selected segment, so both are
        // needed. The address keeps its old theme, which a reload brings back.
        root.classList.toggle("dark", next === "dark");
        setTheme(next);
      }}
    />
  );
}
