import { atom, useSetAtom } from "jotai";
import { useEffect, useEffectEvent } from "react";
import { createSmoothWheelScroller, type WheelSample } from "../lib/smooth-wheel";
import { useAppSetting } from "./settings/app-settings";

const MOST_SAMPLES = 6;

/** The last turns of the wheel, newest first. */
export const wheelSamplesAtom = atom<readonly WheelSample[]>([]);

/** Shows nothing; while it is there a mouse wheel scrolls this window as the settings say. */
export function SmoothScrolling() {
  const isOn = useAppSetting("smoothScrollEnabled") === true;
  const isForced = useAppSetting("smoothScrollForceEnabled") === true;
  const setSamples = useSetAtom(wheelSamplesAtom);
  const force = useEffectEvent(() => isForced);
  useEffect(() => {
    if (!isOn) return;
    const remove = createSmoothWheelScroller({
      force: () => force(),
      onSample: (sample) => setSamples((samples) => [sample, ...samples].slice(0, MOST_SAMPLES)),
    });
    return () => {
      remove();
      setSamples([]);
    };
  }, [isOn, setSamples]);
  return null;
}
