// What models send. The limits in the tools' schemas are advice to them, so values are read leniently.

export type Args = Record<string, unknown>

export function asNum(value: unknown): number | undefined {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value
  return typeof number === 'number' && Number.isFinite(number) ? number : undefined
}
