import { useEffect, useEffectEvent, useRef, type KeyboardEvent } from "react";

const keyStep = 0.03;

interface DividerProps {
  /** How much of the room lies to its right. */
  ratio: number;
  onDrag(clientX: number): void;
  /** `isWanted` is false when the person did not let go themselves. */
  onLetGo(isWanted: boolean): void;
  /** By so much to the right. */
  onStep(step: number): void;
}

/** The line between two panes, to be dragged or moved with the arrow keys. */
export function Divider({ ratio, onDrag, onLetGo, onStep }: DividerProps) {
  const isHeld = useRef(false);
  function end(isWanted: boolean): void {
    if (!isHeld.current) return;
    isHeld.current = false;
    onLetGo(isWanted);
  }
  const onBlur = useEffectEvent(() => end(false));
  useEffect(() => {
    const leave = () => onBlur();
    window.addEventListener("blur", leave);
    return () => window.removeEventListener("blur", leave);
  }, []);

  return (
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label="左右两栏的分界"
      aria-valuenow={Math.round((1 - ratio) * 100)}
      aria-valuemin={0}
      aria-valuemax={100}
      title="拖动调整宽度，拖到底关闭一栏"
      tabIndex={0}
      onPointerDown={(event) => {
        if (event.button !== 0) return;
        event.preventDefault();
        event.currentTarget.setPointerCapture(event.pointerId);
        isHeld.current = true;
      }}
      onPointerMove={({ clientX }) => isHeld.current && onDrag(clientX)}
      onPointerUp={() => end(true)}
      onLostPointerCapture={() => end(false)}
      onKeyDown={(event: KeyboardEvent) => {
        const step = { ArrowLeft: -keyStep, ArrowRight: keyStep }[event.key];
        if (!step || event.altKey) return;
        event.preventDefault();
        event.stopPropagation();
        onStep(step);
      }}
      className="relative z-20 w-px shrink-0 cursor-col-resize bg-border transition-colors before:absolute before:inset-y-0 before:-left-1 before:w-2 hover:before:bg-hover"
    />
  );
}
