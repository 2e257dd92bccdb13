/**
 * What one server may put into a conversation at once, in characters: the descriptions of all its tools, or one answer.
 * More would push the person's own words out of the model's window.
 */
export const MOST_TOLD = 100_000;
