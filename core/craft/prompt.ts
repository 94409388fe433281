/** One request to a model as the prompt library builds it: who the model is, and what it is asked. */
export interface Prompt {
  system: string;
  user: string;
}
