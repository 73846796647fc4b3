// Imports run downwards (see floors.mjs), a subsystem is entered only through its `#…` name, and no import leads in a
// circle. Imports of types count too: files that need each other can't be read or tested alone.
import { readdirSync, readFileSync } from 'node:fs'
import { isBuiltin } from 'node:module'
import { join, posix, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import { FLOORS, MAY_USE, NODE_ONLY, RECORDS_OF_PARTS } from './floors.mjs'

/** Folders of src/ that are one subsystem each; the others hold one folder for each of theirs. */
const ONE_SUBSYSTEM = ['desktop', 'bridge']
const IMPORT =
  /^\s*(?:import|export)\b[^'"]*?\bfrom\s*['"]([^'"]+)['"]|^\s*import\s*['"]([^'"]+)['"]|\bimport\(\s*['"]([^'"]+)['"]/gm
const TEST_CODE = /\.test\.tsx?$|(^|\/)(testing|test-[a-z-]+)(\.tsx?)?$/
/** What a feature contributes to the page: only the application may ask for it. */
const CONTRIBUTION = /^pages\/.+\/(part|window)$/

/** Where a path below src/ lies. A file at the top of a process is its entry, and stands above all of its floors. */
function placeOf(path) {
  const [process, first] = path.split('/')
  if (ONE_SUBSYSTEM.includes(process)) return { process, subsystem: process }
  if (first.includes('.')) return { process, subsystem: process, floor: Number.POSITIVE_INFINITY }
  const floor = FLOORS[process]?.findIndex((name) => `${path}/`.startsWith(`${process}/${name}/`))
  return { process, subsystem: `${process}/${FLOORS[process]?.[floor] ?? first}`, floor }
}

const needsNode = ({ process, subsystem }) =>
  !['pages', 'bridge', 'shared'].includes(process) || NODE_ONLY.includes(subsystem)

/** Why the file (a path below src/) may not import `target`, if it may not. */
function faultOf(file, target) {
  const from = placeOf(file)
  const inTest = TEST_CODE.test(file)
  const mayUseNode = inTest || needsNode(from)
  if (isBuiltin(target)) return mayUseNode ? undefined : 'needs Node, and this file may run in a page'
  if (!/^[.#]/.test(target)) return
  if (!inTest && TEST_CODE.test(target)) return 'is for tests only'

  if (target.startsWith('.')) {
    const path = posix.join(posix.dirname(file), target)
    if (path.startsWith('../') || placeOf(path).subsystem === from.subsystem) return
    return 'lies in another subsystem; import it by its name (#…)'
  }

  const name = target.slice(1)
  const to = placeOf(name)
  if (to.process !== from.process && !MAY_USE[from.process].includes(to.process)) return `is closed to ${from.process}`
  if (needsNode(to) && !mayUseNode) return 'needs Node, and this file may run in a page'
  if (to.subsystem === from.subsystem) return 'is its own subsystem; import the file itself'
  if (to.process === from.process && to.floor > from.floor) return `stands above ${from.subsystem}`
  if (CONTRIBUTION.test(name)) return /^pages\/(app\/|main\.)/.test(file) ? undefined : 'is for pages/app only'
  if (name !== to.subsystem && name !== `${to.subsystem}/testing`) return `reaches into ${to.subsystem}`
}

export function faultsOf(file, source) {
  if (placeOf(file).floor === -1) return [`${file}: its subsystem has no place in scripts/floors.mjs`]
  return [...source.matchAll(IMPORT)].flatMap(([, named, bare, dynamic]) => {
    const target = named ?? bare ?? dynamic
    const fault = faultOf(file, target)
    return fault ? `${file}: ${target} ${fault}` : []
  })
}

/** `sources`: the text of each file by its path. Between subsystems there is no circle, because they have an order. */
export function circlesIn(sources) {
  const circles = []
  const followed = new Set()

  function targetsOf(file) {
    const counts = ([statement]) => !(RECORDS_OF_PARTS.includes(file) && /^\s*import type\b/.test(statement))
    return [...sources.get(file).matchAll(IMPORT)]
      .filter(counts)
      .map(([, named, bare, dynamic]) => posix.join(posix.dirname(file), named ?? bare ?? dynamic))
      .filter((target) => sources.has(target))
  }

  function follow(file, way) {
    const start = way.indexOf(file)
    if (start >= 0) circles.push([...way.slice(start), file].join(' → '))
    if (followed.has(file)) return
    followed.add(file)
    for (const target of targetsOf(file)) follow(target, [...way, file])
  }
  for (const file of sources.keys()) follow(file, [])
  return circles
}

/**
 * A subsystem of the main process that is made without `add` compiles, but its requests and its start and quit steps
 * would be dropped. `wiring` is the source of `main/app/start/subsystems.ts`.
 */
export function notAdded(file, source, wiring) {
  if (!/^main\/.+\/subsystem\.ts$/.test(file)) return []
  return [...source.matchAll(/^export (?:function|const) (create\w+)/gm)]
    .filter(([, name]) => !new RegExp(`^(?!\\s*//).*\\badd\\(\\s*${name}\\(`, 'm').test(wiring))
    .map(([, name]) => `${file}: main/app/start/subsystems.ts has no add(${name}(…))`)
}

/** The code of a folder beside this one. */
function read(folder) {
  const root = fileURLToPath(new URL(`../${folder}`, import.meta.url))
  const files = readdirSync(root, { recursive: true }).filter((file) => /\.(?:tsx?|mjs)$/.test(file))
  return new Map(files.map((file) => [file.replaceAll(sep, '/'), readFileSync(join(root, file), 'utf8')]))
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const sources = read('src')
  const wiring = sources.get('main/app/start/subsystems.ts')
  const faults = [...sources].flatMap(([file, source]) => [
    ...faultsOf(file, source),
    ...notAdded(file, source, wiring),
  ])
  const circles = [sources, read('tests'), read('scripts')].flatMap(circlesIn)
  for (const fault of faults) console.error(fault)
  for (const circle of circles) console.error(`An import leads in a circle: ${circle}`)
  if (faults.length + circles.length > 0) process.exit(1)
}
