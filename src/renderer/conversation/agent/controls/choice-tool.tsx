import { useRef, useState, type ReactElement, type ReactNode } from "react";
import { Button } from "../../../ui/button";
import type { Option } from "../../../ui/option";
import { OptionChooser } from "../../../ui/option-chooser";
import { Popover } from "../../../ui/popover";

interface ChoiceToolProps<Value extends string> {
  name: string;
  trigger: ReactElement;
  options: readonly Option<Value>[];
  value: Value | null;
  /** The control shows what is chosen, and does not open. */
  isFixed?: boolean;
  /** Only for another value than the chosen one. */
  onChange(value: Value): void;
  /** The user has chosen and wants to go on writing. */
  onChosen(): void;
  onOpen?(): void;
  /** Stands beside the name. */
  aside?: ReactNode;
  /** Stands under the list. */
  children?: ReactNode;
  /** Where the person changes what is offered. */
  management?: { label: string; open(): void };
}

/** A tool of the composer that offers a short list. */
export function ChoiceTool<Value extends string>(props: ChoiceToolProps<Value>) {
  const { name, trigger, options, value, management } = props;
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
      <div className="flex shrink-0 items-center justify-between px-3 pt-2.5 text-caption text-muted-foreground">
        <p>{name}</p>
        {props.aside}
      </div>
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
      {management && (
        <div className="flex shrink-0 flex-col border-t border-border p-1">
          <Button
            kind="quiet"
            onClick={() => {
              setIsOpen(false);
              management.open();
            }}
          >
            {management.label}
          </Button>
        </div>
      )}
    </Popover>
  );
}
