/** Where the work is shown, and whether it belongs to the parent's task. */
const RELATIONS = { current: "subtask", child: "subtask", independent: "independent" } as const;

type Placement = keyof typeof RELATIONS;
type Relation = (typeof RELATIONS)[Placement];

/**
 * A missing half follows from the other: {} gives child and subtask, { relation: "independent" }
 * gives independent for both.
 */
export function resolveDelegationPlacement(given: { placement?: string | undefined; relation?: string | undefined }) {
  const placement = given.placement ?? (given.relation === "independent" ? "independent" : "child");
  const relation = given.relation ?? (placement === "independent" ? "independent" : "subtask");
  // Own keys only, or "toString" would count as a placement. An unknown relation fails the
  // comparison, so the casts below hold.
  if (!Object.hasOwn(RELATIONS, placement) || RELATIONS[placement as Placement] !== relation) {
    throw new Error("placement 与 relation 不一致：current/child 对应 subtask，independent 对应 independent");
  }
  return { placement: placement as Placement, relation: relation as Relation };
}
