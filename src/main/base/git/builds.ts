// What builds leave beside the sources or right among them. Not every project has a rule by which git ignores it.

import { existsSync, lstatSync, readdirSync, readFileSync } from 'node:fs'
import { basename, dirname, join, posix } from 'node:path'
import { firstBytesOfSync } from '#shared/platform'
import { filesOf } from './working-tree.ts'

/** Nothing also where a file has taken the place of a folder. */
function entryAt(place: string) {
  try {
    return lstatSync(place)
  } catch {
    return undefined
  }
}

/** .NET builds into both, beside the project's file. Elsewhere people may have sources of theirs there. */
function isOfDotnet(place: string): boolean {
  const around = dirname(place)
  if (!/^(?:bin|obj)$/i.test(basename(place)) || !existsSync(around)) return false
  return readdirSync(around).some((name) => /\.(?:cs|fs|vb)proj$/i.test(name))
}

/** Presets for building, and not only the names of others. */
const WRITTEN_PRESETS = /"(?:inherits|generator|binaryDir|cacheVariables|configurePreset)"\s*:/

/**
 * Conan's list of what it has installed for CMake in this very folder: where one of those files is missing, CMake refuses all
 * presets. People write such a file themselves too, or add their own presets to that of Conan, which keeps them.
 */
export function isOfConan(place: string): boolean {
  if (basename(place) !== 'CMakeUserPresets.json' || !entryAt(place)?.isFile()) return false
  const text = readFileSync(place, 'utf8')
  return /"vendor"\s*:\s*\{\s*"conan"/.test(text) && !WRITTEN_PRESETS.test(text)
}

/** The last one names the folder of whoever has built, for each source: by it tools would mend that one's files. */
const OF_CMAKE = /^(?:CMakeFiles|CMakeCache\.txt|cmake_install\.cmake|CTestTestfile\.cmake|compile_commands\.json)$/
/** In its cache CMake notes first where it builds, and then where the sources lie. */
const AROUND_SOURCES = /^CMAKE_CACHEFILE_DIR:INTERNAL=([^\r\n]*)$[\s\S]*^CMAKE_HOME_DIRECTORY:INTERNAL=\1(?:\/|$)/im
/** Programs and libraries, with the name of their target. */
const LINKED = /^([^.]+)(?:\.(?:a|lib|exe|dll|dylib|so(?:\.\d+)*))?$/

/** CMake builds where it is told. */
export function isOfCmake(place: string): boolean {
  const name = basename(place)
  // Beside the sources people put a link to the list in the build, for their editors.
  if (OF_CMAKE.test(name)) return !entryAt(place)?.isSymbolicLink()
  if (isOfConan(place)) return true
  const cache = join(place, 'CMakeCache.txt')
  // Where sources lie there too, only some of the files are the build's: somebody has run CMake in their midst.
  if (existsSync(cache)) {
    return !existsSync(join(place, 'CMakeLists.txt')) && !AROUND_SOURCES.test(readFileSync(cache, 'latin1'))
  }
  const [, target = ''] = LINKED.exec(name) ?? []
  if (!target) return false
  const isNoted = (note: string) => existsSync(join(dirname(place), 'CMakeFiles', note))
  if (name === 'Makefile' || name.endsWith('_autogen')) return isNoted('CMakeDirectoryInformation.cmake')
  const isLinked = [target, target.replace(/^lib/, '')].some((each) => isNoted(`${each}.dir/link.txt`))
  // Many name a library like the folder with its sources.
  return isLinked && !entryAt(place)?.isDirectory()
}

/** How programs for Linux, macOS and Windows begin. */
const PROGRAM = /^(?:\x7fELF|\xcf\xfa\xed\xfe|MZ\x90)/

/** Go puts a program where it was told to build, which is among the sources. */
function isOfGo(place: string): boolean {
  if (!/^[^.]+(?:\.(?:exe|test))?$/.test(basename(place)) || !entryAt(place)?.isFile()) return false
  try {
    const isProgram = PROGRAM.test(firstBytesOfSync(place, 4).toString('latin1'))
    return isProgram && readdirSync(dirname(place)).some((name) => /^go\.mod$|\.go$/.test(name))
  } catch {
    return false // not readable, or gone
  }
}

/** A folder or file that a build has made. */
export const isOfBuild = (place: string): boolean => isOfDotnet(place) || isOfCmake(place) || isOfGo(place)

const withFolders = (files: readonly string[]): Set<string> => {
  const all = new Set<string>()
  for (const file of files) {
    // Its folders are known together with those above them.
    for (let path = file; path !== '.' && !all.has(path); path = posix.dirname(path)) all.add(path)
  }
  return all
}

/**
 * Answers a search for the built folder or file that a path names, or in which it lies. One that holds `tracked` files is none,
 * whatever has been built there. Thousands of files may lie in one folder, which is looked at once.
 */
export function buildsIn(dir: string, tracked = () => filesOf(dir)): (path: string) => Promise<string | undefined> {
  const known = new Map<string, Promise<boolean>>()
  let sources: Promise<Set<string>> | undefined
  const look = async (place: string) => {
    if (!isOfBuild(join(dir, place))) return false
    sources ??= tracked().then(withFolders)
    return !(await sources).has(place)
  }
  return async (path) => {
    for (let end = path.indexOf('/'); end > 0; end = path.indexOf('/', end + 1)) {
      const folder = path.slice(0, end)
      const isBuilt = known.get(folder) ?? look(folder)
      known.set(folder, isBuilt)
      if (await isBuilt) return folder
    }
    return !path.endsWith('/') && (await look(path)) ? path : undefined
  }
}
