import { useRef, useState, type ReactElement, type ReactNode } from "react";
import type { Option } from "../../../ui/option";
import { OptionChooser } from "../../../ui/option-chooser";
import { Popover } from "../../../ui/popover";

interface ChoiceToolProps<Value extends string> {
  name: string;
  trigger: ReactElement;
  options: readonly Option<Value>[];
  value: Value | null;
  /** It shows what is chosen, and does not open. */
  isFixed?: boolean;
  /** Only for another value than the chosen one. */
  onChange(value: Value): void;
  /** The user has chosen and wants to go on writing. */
  onChosen(): void;
  onOpen?(): void;
  /** Stands under the list. */
  children?: ReactNode;
}

/** A tool of the composer that offers a short list. */
export function ChoiceTool<Value extends string>({ name, trigger, options, value, ...props }: ChoiceToolProps<Value>) {
  const [isOpen, setIsOpen] = useState(false);
  const hasChosen = useRef(false);
  return (
    <Popover
      label={name}
      side="top"
      isList
      isOpen={isOpen && !props.isFixed}
      onOpenChange={(isOpening) => {
        if (props.isFixed) return;
        hasChosen.current = false;
        setIsOpen(isOpening);
        if (isOpening) props.onOpen?.();
      }}
      takesFocus={() => {
        if (hasChosen.current) props.onChosen();
        return hasChosen.current;
      }}
      trigger={trigger}
    >
      <p className="shrink-0 px-3 pt-2.5 text-caption text-muted-foreground">{name}</p>
      <OptionChooser
        name={name}
        options={options}
        value={value}
        isSearchable={false}
        onChoose={(chosen) => {
          hasChosen.current = true;
          setIsOpen(false);
          if (chosen !== value) props.onChange(chosen);
        }}
      />
      {props.children && (
        <div className="shrink-0 border-t border-border px-3 py-2 text-caption text-muted-foreground">
          {props.children}
        </div>
      )}
    </Popover>
  );
}
