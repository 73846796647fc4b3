// Dependencies and settings name the project by its full path: the scripts of a virtual environment, editable packages, a
// database in `.env`. Brought into a copy as they are, they would lead the copy's programs into the main folder.

import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, relative, resolve } from 'node:path'
import { isInside } from '#shared/platform'

/** A longer file is data, and names nothing that a program follows. */
export const MOST_BYTES_WITH_PATHS = 256 * 1024
/** But in this one checkers of C++ look up each source, which they may then mend. */
export const LISTS_SOURCES = /(?:^|[\\/])compile_commands\.json$/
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
/** In `/mnt/home/anna/shop` another place is meant. But compilers take `-I/home/anna/shop/include`. */
const BEGINNING = `(?:(?<!${NAME})|(?<=(?<!${NAME})-[A-Z]))`

/** Nobody writes such a path by chance. Shorter ones, such as `/app`, also stand for pages of a site. */
const UNMISTAKABLE_DEPTH = 3

/**
 * On Windows a starter in a virtual environment, such as `pip.exe`, names its Python in one line between a program and an
 * archive.
 */
const STARTER_LINE = /#![^\r\n]*(?=\n?\r\nPK\x03\x04)/

/** Makes texts that name something inside the folder `from` name its counterpart in `to`. */
export function movePaths(from: string, to: string): (content: Buffer) => Buffer {
  const places = new Map(spellings(from).map((path, at) => [asBytes(path), asBytes(spellings(to)[at] ?? to)]))
  const found = new RegExp(
    `${BEGINNING}(${[...places.keys()].map(escaped).join('|')})(?!${NAME})(?=(?:[\\\\/]+(${NAME}+))?)`,
    'g',
  )
  const needles = [...places.keys()].map((path) => Buffer.from(path, 'latin1'))
  const isUnmistakable = from.split(/[\\/]+/).filter(Boolean).length >= UNMISTAKABLE_DEPTH
  const isThere = (name = '') => name !== '' && existsSync(join(from, Buffer.from(name, 'latin1').toString()))
  const move = (text: string) =>
    text.replace(found, (path: string, _: string, name?: string) =>
      isUnmistakable || isThere(name) ? (places.get(path) ?? path) : path,
    )
  return (content) => {
    if (!needles.some((needle) => content.includes(needle))) return content
    const text = content.toString('latin1')
    if (!isBinary(content)) return Buffer.from(move(text), 'latin1')
    const moved = text.replace(STARTER_LINE, (line) => move(line))
    return moved === text ? content : Buffer.from(moved, 'latin1')
  }
}

/** The variables that lead into the folder, as those of an activated virtual environment do, for a program in `to`. */
export function movedVariables(env: NodeJS.ProcessEnv, from: string, to: string): Record<string, string> {
  // Then they lead to the user's programs.
  if (isInside(from, homedir())) return {}
  const move = movePaths(from, to)
  const moved = Object.entries(env).map(([name, value = '']) => [name, move(Buffer.from(value)).toString()] as const)
  return Object.fromEntries(moved.filter(([name, value]) => value !== env[name]))
}

/**
 * In these Yarn notes where each package lies, as the way from the file, and how it is loaded. Many lie in a cache outside the
 * project.
 */
export const PNP_MAP = /(?:^|\/)\.pnp\.(?:cjs|data\.json|loader\.mjs)$/

/** Leads to the same packages outside from another folder. */
export function movePnpLocations(content: Buffer, from: string, to: string): Buffer {
  const moved = content.toString().replace(/(?<="packageLocation": ?")\.\.\/[^"]*/g, (way) => {
    const target = resolve(from, way)
    return isInside(from, target) ? way : `${relative(to, target).replaceAll('\\', '/')}/`
  })
  return Buffer.from(moved)
}
