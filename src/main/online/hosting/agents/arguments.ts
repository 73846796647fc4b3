import { DEFAULT_WAIT_SEC, MAX_WAIT_SEC } from './tools.ts'

/** What an agent passed to a tool. The schemas are advice to it and nothing more. */
export type ToolArguments = Readonly<Record<string, unknown>>

export function asText(args: ToolArguments, field: string, most = 4_096): string {
  const value = args[field]
  if (typeof value !== 'string' || !value.trim() || value.length > most) {
    throw new Error(`поле ${field} должно быть непустой строкой`)
  }
  return value.trim()
}

export const optText = (args: ToolArguments, field: string, most?: number): string | undefined =>
  (args[field] ?? '') === '' ? undefined : asText(args, field, most)

export const waitMs = ({ wait }: ToolArguments): number => {
  const seconds = typeof wait === 'number' && Number.isFinite(wait) ? Math.round(wait) : DEFAULT_WAIT_SEC
  return Math.min(Math.max(0, seconds), MAX_WAIT_SEC) * 1_000
}

export const oneOf = <const Choice extends string>(choices: readonly Choice[], value: unknown): Choice | undefined =>
  choices.find((choice) => choice === value)
