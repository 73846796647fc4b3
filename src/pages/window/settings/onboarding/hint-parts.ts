/** A shell command within a Russian sentence: from its program up to a bracket or the end. */
const COMMAND = /\b((?:curl|npm|brew|winget|xcode-select) [^()а-яё]*[^()а-яё ])/i

/** Splits an install hint into its words and its commands, in order. */
export const hintParts = (hint: string): { text: string; command: boolean }[] =>
  hint
    .split(COMMAND)
    .map((text, index) => ({ text, command: index % 2 === 1 }))
    .filter(({ text }) => text)
