interface Late<Value> {
  connect(value: Value): void;
  /** Throws until it is connected. */
  get(): Value;
}

/** What a part needs of one that is built after it. Asked for too early, it says by its name what is missing. */
export function createLate<Value extends object>(name: string): Late<Value> {
  let value: Value | undefined;
  return {
    connect: (given) => void (value = given),
    get() {
      if (!value) throw new Error(`${name}: not connected yet`);
      return value;
    },
  };
}
