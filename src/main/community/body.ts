/** Undefined when the answer is longer than `most` bytes. Leaving the loop ends the transfer. */
export async function readBody({ body }: Response, most: number): Promise<Buffer | undefined> {
  const parts: Uint8Array[] = []
  let size = 0
  for await (const part of body ?? []) {
    size += part.length
    if (size > most) return undefined
    parts.push(part)
  }
  return Buffer.concat(parts)
}
