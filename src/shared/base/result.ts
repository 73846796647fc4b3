/** The answer of an operation that reports its failure, in words for the user, and does not throw. */
export type Result<Done> = ({ ok: true } & Done) | { ok: false; error: string }
