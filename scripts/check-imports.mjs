// A subsystem (src/<process>/<subsystem>) is entered through its index.ts only, and a process takes
// code only from those that it may: what pages import runs in a browser, what `shared` holds runs anywhere.
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative, resolve, sep } from 'node:path'
import { root } from './setup.mjs'

const MAY_USE = {
  shared: ['shared'],
  desktop: ['desktop', 'shared', 'bridge'],
  bridge: ['bridge', 'shared'],
  pages: ['pages', 'shared', 'bridge'],
  daemon: ['daemon', 'shared'],
  main: ['main', 'shared', 'desktop', 'daemon', 'bridge'],
}
const ONE_SUBSYSTEM = ['desktop', 'bridge']
const IMPORT =
  /^\s*(?:import|export)\b[^'"]*?\bfrom\s*['"]([^'"]+)['"]|^\s*import\s*['"]([^'"]+)['"]|\bimport\(\s*['"]([^'"]+)['"]/gm

const src = join(root, 'src')
const subsystemOf = (file) => {
  const [process, subsystem] = relative(src, file).split(sep)
  return ONE_SUBSYSTEM.includes(process) ? process : `${process}/${subsystem}`
}

const faults = []
for (const name of readdirSync(src, { recursive: true })) {
  if (!/\.tsx?$/.test(name)) continue
  const file = join(src, name)
  const process = name.split(sep)[0]
  for (const [, named, bare, dynamic] of readFileSync(file, 'utf8').matchAll(IMPORT)) {
    const target = named ?? bare ?? dynamic
    if (target.startsWith('#')) {
      const owner = target.slice(1).split('/')[0]
      if (!MAY_USE[process].includes(owner)) faults.push(`${name}: ${process} may not use ${target}`)
    } else if (target.startsWith('.')) {
      const place = resolve(dirname(file), target)
      if (place.startsWith(src) && subsystemOf(place) !== subsystemOf(file)) {
        faults.push(`${name}: ${target} lies in another subsystem; import it through its index (#…)`)
      }
    }
  }
}
for (const fault of faults) console.error(fault)
if (faults.length > 0) process.exit(1)
