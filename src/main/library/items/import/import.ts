import type { Copies } from '#main/project/copies'
import { onlyTexts, textOnly } from '#shared/base'
import type { ImportApplyResult, ImportCandidate, ImportView } from '#shared/library/items'
import { approveServer, SERVER_FILES } from '../install/server-approval.ts'
import { type ApplyDeps, createApply, type Wanted } from './apply.ts'
import { isServerName } from './names.ts'
import { parseImport } from './paste.ts'
import { scanPrograms } from './scan.ts'
import { redacted } from './secrets.ts'

export interface ImportDeps extends ApplyDeps {
  changeProject: Copies['changeProject']
  /** An agent program has another server now, in this folder or everywhere. */
  configured(root?: string, added?: boolean): void
}

/** Servers that the user has elsewhere already: pasted, or found in other programs. */
export function createImport({ changeProject, configured, ...deps }: ImportDeps) {
  const add = createApply(deps)
  /** What pages were shown last, with its secrets, which never leave this process. */
  let last = new Map<string, ImportCandidate>()

  const view = (key: string, candidate: ImportCandidate, source?: string): ImportView => ({
    key,
    candidate: redacted(candidate),
    ...(source && { source }),
  })

  function addToClaude({ name: given, ...wanted }: Wanted): Promise<ImportApplyResult> {
    const { scope, cwd } = wanted
    // Claude Code refuses a dot.
    const name = given.replaceAll('.', '-')
    const change = () => add('claude', { name, ...wanted })
    if (scope !== 'project' || !cwd) return change()
    return changeProject(cwd, SERVER_FILES, async () => {
      const result = await change()
      if (result.ok) await approveServer(cwd, name, true)
      return result
    })
  }

  return {
    'library:import-parse'(text: string) {
      const { candidates, notes } = parseImport(text)
      last = new Map(candidates.map((candidate, at) => [`paste:${at}`, candidate]))
      return { items: [...last].map(([key, candidate]) => view(key, candidate)), notes }
    },

    async 'library:import-scan'() {
      const programs = await scanPrograms()
      for (const { candidates } of programs) for (const [key, candidate] of candidates) last.set(key, candidate)
      return {
        items: programs.flatMap(({ app, candidates }) => [...candidates].map(([key, found]) => view(key, found, app))),
        checked: programs.map(({ candidates: _shown, ...check }) => check),
      }
    },

    async 'library:import-apply'(request: Record<string, unknown>): Promise<ImportApplyResult[]> {
      const candidate = last.get(textOnly(request.key) ?? '')
      if (!candidate) throw new Error('Разбор устарел — вставьте ещё раз')
      if (candidate.kind !== 'mcp') throw new Error('Скиллы ставятся из Библиотеки')
      const name = textOnly(request.name) ?? ''
      const cwd = textOnly(request.cwd)
      const scope = request.scope === 'project' ? 'project' : 'user'
      const wanted = { name: isServerName(name) ? name : candidate.name, server: candidate.server, scope, cwd } as const
      const results: ImportApplyResult[] = []
      for (const target of new Set(onlyTexts(request.targets))) {
        results.push(await (target === 'claude' ? addToClaude(wanted) : add('codex', wanted)))
      }
      if (results.some(({ ok }) => ok)) configured(scope === 'project' ? cwd : undefined, true)
      return results
    },
  }
}
