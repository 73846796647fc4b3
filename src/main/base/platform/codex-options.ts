import { isRecord } from '#shared/base'

/** A value for Codex's configuration, on one line. Without apostrophes, which a shell's argument in single quotes loses. */
export function tomlStr(value: unknown): string {
  if (!isRecord(value)) return JSON.stringify(value).replaceAll("'", '\\u0027')
  return `{${Object.entries(value).map(([key, inner]) => `${tomlStr(key)}=${tomlStr(inner)}`)}}`
}

/** Codex takes each value of its configuration as an argument `path.to.it=value`. */
export function codexOverrides(value: unknown, path = ''): string[] {
  if (value === undefined) return []
  if (!isRecord(value)) return [`${path}=${tomlStr(value)}`]
  return Object.entries(value).flatMap(([key, inner]) => codexOverrides(inner, path ? `${path}.${key}` : key))
}
