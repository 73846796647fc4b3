// What builds leave beside the sources or right among them. Not every project has a rule by which git ignores it.

import { existsSync, lstatSync, readdirSync, readFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'

/** .NET builds into both, beside the project's file. Elsewhere people may have sources of theirs there. */
function isOfDotnet(place: string): boolean {
  const around = dirname(place)
  if (!/^(?:bin|obj)$/i.test(basename(place)) || !existsSync(around)) return false
  return readdirSync(around).some((name) => /\.(?:cs|fs|vb)proj$/i.test(name))
}

/**
 * Conan's list of what it has installed for CMake in this very folder: where one of those files is missing, CMake refuses all
 * presets. People write such a file themselves too.
 */
export const isOfConan = (place: string): boolean =>
  basename(place) === 'CMakeUserPresets.json' &&
  lstatSync(place, { throwIfNoEntry: false })?.isFile() === true &&
  /"vendor"\s*:\s*\{\s*"conan"/.test(readFileSync(place, 'utf8'))

/** The last one names the folder of whoever has built, for each source: by it tools would mend that one's files. */
const OF_CMAKE = /^(?:CMakeFiles|CMakeCache\.txt|cmake_install\.cmake|CTestTestfile\.cmake|compile_commands\.json)$/
/** In its cache CMake notes first where it builds, and then where the sources lie. */
const AROUND_SOURCES = /^CMAKE_CACHEFILE_DIR:INTERNAL=([^\r\n]*)$[\s\S]*^CMAKE_HOME_DIRECTORY:INTERNAL=\1(?:\/|$)/im
/** Programs and libraries, with the name of their target. */
const LINKED = /^([^.]+)(?:\.(?:a|lib|exe|dll|dylib|so(?:\.\d+)*))?$/

/** CMake builds where it is told. */
export function isOfCmake(place: string): boolean {
  const name = basename(place)
  if (OF_CMAKE.test(name) || isOfConan(place)) return true
  const cache = join(place, 'CMakeCache.txt')
  // Where the sources lie there too, only some of the files are the build's.
  if (existsSync(cache)) return !AROUND_SOURCES.test(readFileSync(cache, 'latin1'))
  const [, target = ''] = LINKED.exec(name) ?? []
  if (!target) return false
  const isNoted = (note: string) => existsSync(join(dirname(place), 'CMakeFiles', note))
  if (name === 'Makefile' || name.endsWith('_autogen')) return isNoted('CMakeDirectoryInformation.cmake')
  return [target, target.replace(/^lib/, '')].some((each) => isNoted(`${each}.dir/link.txt`))
}

/** A folder or file that a build has made. */
export const isOfBuild = (place: string): boolean => isOfDotnet(place) || isOfCmake(place)

/** The one that the path names, or in which it lies. */
export function builtPlace(dir: string, path: string): string | undefined {
  const names = path.split('/')
  return names.map((_, at) => names.slice(0, at + 1).join('/')).find((place) => isOfBuild(join(dir, place)))
}
