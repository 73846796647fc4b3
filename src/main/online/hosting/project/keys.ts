import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { findKeys } from '#shared/secrets'
import type { ProjectBundle } from './collect.ts'

/** No page or script that a browser could load is longer. */
const LONGEST_TEXT = 20_000_000
/** By this git too tells a text from a picture. */
const BEGINNING = 8000
/** These tell whether a file is shown. A list of wallets may have a million. */
const MOST_OF_FILE = 20

/** An address that is signed for a while names the key, which opens nothing by its name alone. */
const SIGNED = /(?:X-Amz-Credential|AWSAccessKeyId)=A[KS]IA\w+/g
/** Manuals have such keys, and the fields of pages into which visitors put their own. The last is that of Stripe's examples. */
const MADE_UP = /EXAMPLE|your[-_]|a1b2c3|abcdef|deadbeef|(\w)\1{5}|4eC39HqLyjWDarjtT1zdp7dc/i
/** Scripts that encrypt write the line before a private key themselves: only with the key behind it, it tells of one. */
const BEFORE_KEY = '-----BEGIN'
const PRIVATE_KEY = /-----BEGIN (?:[A-Z\d]+ )*PRIVATE KEY-----(?:\s|\\[nr])+([A-Za-z\d+/]{60,})/g
/** Google's keys for maps and Firebase are in every page that uses them. Those for its models look the same, and cost money. */
const GOOGLE = /^AIza/
const USES_MODELS = /generativelanguage|google\/?gen|gemini(?:[-_\d]|api|key)/i

export interface FoundText {
  text: string
  /** The file or the variable that has it. */
  place: string
}

/** The keys in a text that no visitor of a site should read. */
export function privateKeys(text: string, path?: string): string[] {
  const usesModels = USES_MODELS.test(text)
  const known = findKeys(text.replace(SIGNED, ''), path).filter(
    (key) => !key.startsWith(BEFORE_KEY) && !MADE_UP.test(key) && (usesModels || !GOOGLE.test(key)),
  )
  return [...known, ...Array.from(text.matchAll(PRIVATE_KEY), ([, key = '']) => key)]
}

export const keysOfVariable = (name: string, value = ''): string[] => privateKeys(`${name}=${value}`)

export function readText(file: string): string {
  try {
    if (statSync(file).size > LONGEST_TEXT) return ''
    const content = readFileSync(file)
    return content.subarray(0, BEGINNING).includes(0) ? '' : content.toString('latin1')
  } catch {
    // Deleted since it was sent.
    return ''
  }
}

/**
 * Of all that a publication has sent, whether or not it becomes a part of the pages. Large scripts take a while, so it belongs
 * in a thread of its own.
 */
export function keysOfProject({ root, files, linked, env }: ProjectBundle): FoundText[] {
  const ofVariables = Object.entries(env).flatMap(([place, value]) =>
    keysOfVariable(place, value).map((text) => ({ text, place })),
  )
  const ofFiles = files.flatMap((place) => {
    const keys = privateKeys(readText(linked.get(place) ?? join(root, place)), place)
    return keys.slice(0, MOST_OF_FILE).map((text) => ({ text, place }))
  })
  return [...ofVariables, ...ofFiles]
}
