import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import type { Plugin } from 'vitest/config'

interface Origin {
  file: string
  name: string
}

const OWN = /^export (?:async )?(?:const|let|function\*?|class|enum) (\w+)/gm
const NAMED = /^export \{([^}]*)\} from '([^']+)'/gm
const ALL = /^export \* from '([^']+)'/gm
const MOCKED = /\bvi\.mock\((?:import\()?'(#[^']+)'/g
const IMPORT = /^import \{([^}]*)\} from '(#[^']+)'/gm

/** `a, type B, c as d`: the values, each with the name that it gets. */
const valuesOf = (list: string) =>
  list
    .split(',')
    .map((each) => each.trim())
    .filter((each) => each && !each.startsWith('type '))
    .map((each) => {
      const [name = '', as = name] = each.split(' as ')
      return { name, as }
    })

/** A module that a test replaces as a whole must be imported by its name, by everybody. */
function mockedIn(folder: string): Set<string> {
  const tests = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((file) => /\.test\.tsx?$/.test(file))
  return new Set(
    tests
      .flatMap((file) => [...readFileSync(join(folder, file), 'utf8').matchAll(MOCKED)])
      .map(([, path = '']) => path),
  )
}

/**
 * An index only names what its folder offers, and the build drops what nobody uses of it. Tests run without a build:
 * for them each import goes straight to the module that has the name. Else a test of one function would load whole
 * subsystems, which took a fifth of all its time.
 */
export function directImports(root: string): Plugin {
  const mocked = mockedIn(join(root, 'src'))
  const known = new Map<string, Map<string, Origin>>()

  function fileOf(path: string, from: string): string | undefined {
    if (mocked.has(path)) return undefined
    if (path.startsWith('.')) return resolve(dirname(from), path)
    const file = join(root, 'src', path.slice(1), 'index.ts')
    return path.startsWith('#') && existsSync(file) ? file : undefined
  }

  function originsIn(file: string): Map<string, Origin> {
    const found = known.get(file)
    if (found) return found
    const origins = new Map<string, Origin>()
    known.set(file, origins)
    const text = readFileSync(file, 'utf8')
    for (const [, name = ''] of text.matchAll(OWN)) origins.set(name, { file, name })
    for (const [, path = ''] of text.matchAll(ALL)) {
      const target = fileOf(path, file)
      if (target) for (const [name, origin] of originsIn(target)) origins.set(name, origin)
    }
    for (const [, list = '', path = ''] of text.matchAll(NAMED)) {
      const target = fileOf(path, file)
      if (!target) continue
      for (const { name, as } of valuesOf(list)) origins.set(as, originsIn(target).get(name) ?? { file: target, name })
    }
    return origins
  }

  return {
    name: 'direct-imports',
    enforce: 'pre',
    watchChange: () => known.clear(),
    transform(code, id) {
      if (!id.startsWith(root) || !/\.tsx?$/.test(id) || id.includes('node_modules')) return
      return code.replace(IMPORT, (statement, list: string, path: string) => {
        const index = fileOf(path, id)
        if (!index) return statement
        const imports = valuesOf(list).map(({ name, as }) => {
          const origin = originsIn(index).get(name) ?? { file: index, name }
          return `import { ${origin.name} as ${as} } from ${JSON.stringify(origin.file)}`
        })
        // The lines of what follows stay the same.
        return imports.join('; ') + '\n'.repeat(statement.split('\n').length - 1)
      })
    },
  }
}
