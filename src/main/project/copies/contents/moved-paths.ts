// Dependencies and settings name the project by its full path: the scripts of a virtual environment, editable packages, a
// database in `.env`. Brought into a copy as they are, they would lead the copy's programs into the main folder.

import { existsSync } from 'node:fs'
import { join } from 'node:path'

/** A longer file is data, and names nothing that a program follows. */
export const MOST_BYTES_WITH_PATHS = 256 * 1024
const HEAD_BYTES = 8000

/** By git's own rule. */
export const isBinary = (content: Buffer): boolean => content.subarray(0, HEAD_BYTES).includes(0)

/** The ways in which files write a path: as it is, with slashes, in quotes and as a web address. */
const spellings = (path: string): string[] => {
  const slashes = path.replaceAll('\\', '/')
  return [path, slashes, path.replaceAll('\\', '\\\\'), encodeURI(slashes)]
}

const escaped = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
/** One character for each byte, so that no encoding is harmed. */
const asBytes = (text: string) => Buffer.from(text).toString('latin1')
/** Part of a name: `/home/anna/shop-old` lies not in `/home/anna/shop`. */
const NAME = String.raw`[\w.\x80-\xff-]`

/** Nobody writes such a path by chance. Shorter ones, such as `/app`, also stand for pages of a site. */
const UNMISTAKABLE_DEPTH = 3

/** Makes texts that name something inside the folder `from` name its counterpart in `to`. */
export function movePaths(from: string, to: string): (content: Buffer) => Buffer {
  const places = new Map(spellings(from).map((path, at) => [asBytes(path), asBytes(spellings(to)[at] ?? to)]))
  const found = new RegExp(
    `(?<!${NAME})(${[...places.keys()].map(escaped).join('|')})(?!${NAME})(?=(?:[\\\\/]+(${NAME}+))?)`,
    'g',
  )
  const needles = [...places.keys()].map((path) => Buffer.from(path, 'latin1'))
  const isUnmistakable = from.split(/[\\/]+/).filter(Boolean).length >= UNMISTAKABLE_DEPTH
  const isThere = (name = '') => name !== '' && existsSync(join(from, Buffer.from(name, 'latin1').toString()))
  return (content) => {
    if (!needles.some((needle) => content.includes(needle)) || isBinary(content)) return content
    const moved = content
      .toString('latin1')
      .replace(found, (path: string, _: string, name?: string) =>
        isUnmistakable || isThere(name) ? (places.get(path) ?? path) : path,
      )
    return Buffer.from(moved, 'latin1')
  }
}
