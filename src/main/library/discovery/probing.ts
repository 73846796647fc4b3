import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { CatalogItem, DiscoveryPlan, DiscoveryRun } from '#shared/library/items'
import { PRIVATE_FOLDER } from '#shared/platform'
import { skillPayload } from './activation/skill-payload.ts'
import type { Approved } from './from-pages.ts'
import type { Journal } from './journal.ts'
import type { Probe } from './probe/process.ts'
import { discoveryServer, type InputValues, inputValue, isSecret, keysOf, namedInputs } from './server-entry.ts'

export interface ProbingDeps {
  journal: Journal
  /** Downloads a skill at its pinned commit into a folder; nothing of it runs. */
  stageSkill(item: CatalogItem, folder: string, runId: string): Promise<void>
  probe: Probe
  /** Where services of this application listen: no probe may reach them. */
  ownPorts(): readonly number[]
  /** Gets what the user typed for the candidate that passed. */
  passed(runId: string, values: InputValues): void
}

/** What a candidate that passed adds to the run. */
type Findings = Pick<DiscoveryRun, 'payloadHash' | 'skillText' | 'server' | 'toolNames' | 'needsCredentials'>

/** Tries the candidates of a plan one after the other, up to the first that passes. */
export function createProbing({ journal, stageSkill, probe, ownPorts, passed }: ProbingDeps) {
  async function trySkill(item: CatalogItem, runId: string, { requiredTools }: Approved): Promise<Findings> {
    if (requiredTools.length > 0) throw new Error('A skill declares no tools')
    const folder = join(journal.candidateFolder(runId, item.id), 'payload')
    await stageSkill(item, folder, runId)
    const { hash, text } = await skillPayload(folder)
    return { payloadHash: hash, skillText: text }
  }

  async function tryServer(
    item: CatalogItem,
    runId: string,
    { allowLocal, requiredTools, values }: Approved,
    signal: AbortSignal,
  ): Promise<Findings> {
    const own = values.get(item.id)!
    const server = discoveryServer(item, own)
    const typed = Object.fromEntries(namedInputs(item).map((input) => [input.env, inputValue(own, input)]))
    // The keys as they will be stored.
    const inputs = { ...typed, ...keysOf(item, own) }
    const cwd = journal.candidateFolder(runId, item.id)
    const request = { server, inputs, cwd, allowLocal, ownPorts: ownPorts(), confirmed: true, requiredTools }
    const { toolNames, toolsHash } = await probe(request, signal)
    const needsCredentials = item.inputs.some((input) => isSecret(input) && inputValue(own, input) !== '')
    return { payloadHash: toolsHash, server, toolNames, needsCredentials }
  }

  return async (started: DiscoveryRun, plan: DiscoveryPlan, approved: Approved, signal: AbortSignal): Promise<void> => {
    let run = started
    for (const { item } of plan.candidates) {
      if (signal.aborted) break
      const itemId = item.id
      run = await journal.save(run, {
        itemId,
        message: 'Подготовка и probe кандидата; активная установка не меняется.',
      })
      let findings: Findings
      try {
        await mkdir(journal.candidateFolder(run.id, itemId), { recursive: true, mode: PRIVATE_FOLDER })
        // A download that has not begun hears of no stop.
        signal.throwIfAborted()
        const isSkill = item.install.via === 'skill-copy'
        findings = await (isSkill ? trySkill(item, run.id, approved) : tryServer(item, run.id, approved, signal))
      } catch {
        if (signal.aborted) break
        // The reason may hold keys of the user, so it is neither shown nor logged.
        run = await journal.save(run, {
          itemId,
          message:
            'Кандидат не прошёл probe. Он не активирован; staging сохранён для разбора. Переход к следующему ранее согласованному кандидату.',
        })
        continue
      }
      if (signal.aborted) break
      passed(run.id, approved.values.get(itemId)!)
      const message = findings.skillText
        ? 'SKILL.md и целостность файлов проверены. Это не доказательство выполнения задачи навыком. Просмотрите текст перед активацией.'
        : 'initialize/tools/list пройдены. Инструменты не вызывались. Просмотрите список перед активацией.'
      await journal.save({ ...run, selected: itemId, ...findings }, { state: 'ready', itemId, message })
      return
    }
    await journal.save(
      run,
      signal.aborted
        ? { state: 'cancelled', message: 'Подбор остановлен; активные подключения не менялись.' }
        : { state: 'failed', message: 'Ни один кандидат не прошёл проверку. Активные подключения не менялись.' },
    )
  }
}
