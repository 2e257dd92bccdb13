/**
 * Draws a wrapping row of toggle buttons and keeps no selection of its own: the parent passes
 * `value`, and a click hands a new array to `onChange`.
 */
interface ChoiceChipsProps<Id> {
  choices: readonly { id: Id; label: string }[];
  value: readonly Id[];
  onChange(value: Id[]): void;
}

/** Any number of short things, each chosen with a click. */
export function ChoiceChips<Id extends string | number>({ choices, value, onChange }: ChoiceChipsProps<Id>) {
  // A chosen id is filtered out, another goes to the end, so the result follows the clicks and not
  // `choices`: [1, 3] and a click on 2 give [1, 3, 2].
  const toggle = (id: Id) => onChange(value.includes(id) ? value.filter((each) => each !== id) : [...value, id]);
  return (
    <div className="flex flex-wrap gap-1.5">
      {choices.map(({ id, label }) => (
        <button
          key={id}
          type="button"
          aria-pressed={value.includes(id)}
          onClick={() => toggle(id)}
          className="h-6 max-w-full truncate rounded-md border border-line bg-field px-2 text-caption transition-colors hover:bg-field-hover aria-pressed:border-primary aria-pressed:bg-primary-soft aria-pressed:text-primary"
        >
          {label}
        </button>
      ))}
    </div>
  );
}
