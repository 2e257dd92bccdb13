/** What a person tells the makers. Nothing else goes along. */
export interface Feedback {
  content: string;
  category: FeedbackCategory;
  /** How they can be reached. */
  contact?: string;
}

export type FeedbackCategory = "general" | "bug" | "suggestion" | "experience";
