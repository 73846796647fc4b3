import { randomUUID } from 'node:crypto'
import { mkdir, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { yeltoPath } from '#main/base/platform'
import { type AgentContext, returnUserFiles, salvageUserFiles } from '#main/programs/chats'
import { serialQueue } from '#shared/base'
import { fileFailure, orMissing, readWithBackup, readWithRetry, writeJsonAtomic } from '#shared/platform'
import type { TeammateAgent } from '#shared/team/teammates'
import { type AgentDefaults, normalizeAgent } from './card.ts'
import { listSkills, readAllMemory } from './home.ts'
import { bringProgramMemory } from './program-memory.ts'

const MAX_AGENTS = 100
/** What goes with the agent. All else in its home is the user's. */
const HOME_SERVICE_FILE = /^(memory|skills)$/
/** The agent's card, with its backups. */
const CARD_FILE = /^agent\.json(\..+)?$/
/** The same in the agent's folder, where copies of its home may lie in which agents of panes work. */
const AGENT_SERVICE_FILE = new RegExp(`${CARD_FILE.source}|^(home|chats)$`)

const agentsRoot = () => yeltoPath('agents')
const folderOf = (id: string) => join(agentsRoot(), id)
const recordOf = (id: string) => join(folderOf(id), 'agent.json')
const defaultHome = (id: string) => join(folderOf(id), 'home')

const byRank = (a: TeammateAgent, b: TeammateAgent) =>
  Number(b.pinned ?? false) - Number(a.pinned ?? false) || a.name.localeCompare(b.name, 'ru')

export interface AgentsRegistryDeps {
  changed(agents: TeammateAgent[]): void
  /** After a change of one card. */
  updated(agent: TeammateAgent, before: TeammateAgent): void
  defaults(): AgentDefaults
  /** Whether agents may write skills at all; a card says it for one. */
  writeSkills(): boolean
}

/** All teammate agents of the profile, each in a folder of its own. */
export class AgentsRegistry {
  private readonly agents = new Map<string, TeammateAgent>()
  /** Agents whose cards could not be read, only their backups: nothing takes a card's place before the next start. */
  private readonly locked = new Set<string>()
  /** Changes come one after the other, so that a file always holds the last of them. */
  private readonly changes = serialQueue()
  private loading?: Promise<void>

  constructor(private readonly deps: AgentsRegistryDeps) {}

  init(): Promise<void> {
    this.loading ??= this.load().catch((error) => {
      this.loading = undefined // whoever asks next finds them, perhaps
      throw error
    })
    return this.loading
  }

  /** Pinned agents first, then by name. */
  list(): TeammateAgent[] {
    return [...this.agents.values()].sort(byRank)
  }

  get(id: string): TeammateAgent | undefined {
    return this.agents.get(id)
  }

  require(id: string): TeammateAgent {
    const agent = this.get(id)
    if (!agent) throw new Error('агент не найден')
    return agent
  }

  /** What a chat of the agent begins with. */
  async context(id: string): Promise<AgentContext | undefined> {
    const agent = this.get(id)
    if (!agent) return undefined
    const [memory, skills] = await Promise.all([readAllMemory(agent.home), listSkills(agent.home)])
    const writeSkills = agent.writeSkills && this.deps.writeSkills()
    return {
      agent: { ...agent, writeSkills },
      memory,
      skills: skills.map(({ name, description }) => ({ name, description })),
    }
  }

  async create(spec: Record<string, unknown>): Promise<TeammateAgent> {
    await this.init()
    return this.changes.run(() => {
      if (this.agents.size >= MAX_AGENTS) throw new Error(`агентов уже ${MAX_AGENTS} — удалите лишних`)
      const now = Date.now()
      return this.keep({ ...spec, id: `ag-${randomUUID().slice(0, 8)}`, createdAt: now, updatedAt: now })
    })
  }

  /** Each field of the patch replaces the stored one, also with an empty value. */
  async update(id: string, patch: Record<string, unknown>): Promise<TeammateAgent | null> {
    await this.init()
    return this.changes.run(async () => {
      const current = this.get(id)
      if (!current) return null
      const agent = await this.keep({ ...current, ...patch, id, createdAt: current.createdAt, updatedAt: Date.now() })
      this.deps.updated(agent, current)
      return agent
    })
  }

  /**
   * Removes an agent with its folder, and with `dependents` what hangs on it. The user's files in its own home go to the
   * trash first: when they cannot, it fails and nothing is removed. A home elsewhere is not touched.
   */
  async remove(id: string, dependents: () => Promise<unknown>): Promise<void> {
    await this.init()
    return this.changes.run(async () => {
      const rescue = () => salvageUserFiles(defaultHome(id), HOME_SERVICE_FILE, `agent-${id}`)
      const agent = this.agents.get(id)
      const trashed =
        agent &&
        (await rescue().catch((error) => {
          console.error('[agents] файлы дома не перенесены в корзину — папку агента не удаляю:', error)
          throw new Error(`Агент не удалён: его файлы не удалось перенести в корзину (${fileFailure(error)}).`)
        }))
      // The agent's programs may take a while to end. Meanwhile no routine or other agent begins a new chat with it.
      this.agents.delete(id)
      try {
        await dependents()
      } catch (error) {
        if (agent) this.agents.set(id, agent)
        if (trashed) await returnUserFiles(trashed, defaultHome(id))
        throw error
      }
      if (!agent) return
      try {
        // Until its chats were stopped the agent may have written more.
        await rescue()
        await salvageUserFiles(folderOf(id), AGENT_SERVICE_FILE, `agent-${id}`)
        await rm(folderOf(id), { recursive: true, force: true, maxRetries: 5, retryDelay: 200 })
      } catch (error) {
        console.error('[agents] папка агента не удалилась:', error)
        await this.removeCard(id)
      }
      this.announce()
    })
  }

  /** Of a folder that stays for the user's files in it: with its card the agent would be back at the next start. */
  private async removeCard(id: string) {
    const names = await readdir(folderOf(id)).catch(() => [])
    for (const name of names.filter((name) => CARD_FILE.test(name))) {
      await rm(join(folderOf(id), name), { recursive: true, force: true }).catch(console.error)
    }
  }

  /** Resolves when the changes asked for so far have ended. */
  settled(): Promise<void> {
    return this.changes.settled()
  }

  private normalize(raw: unknown) {
    return normalizeAgent(raw, this.deps.defaults(), defaultHome)
  }

  private async keep(raw: Record<string, unknown>): Promise<TeammateAgent> {
    const agent = this.normalize(raw)
    if (!agent) throw new Error('у агента должно быть имя')
    if (this.locked.has(agent.id)) {
      throw new Error('Карточка агента не читается, поэтому не изменена. Перезапустите приложение и повторите.')
    }
    for (const name of ['memory', 'skills']) await mkdir(join(agent.home, name), { recursive: true })
    await writeJsonAtomic(recordOf(agent.id), agent)
    this.agents.set(agent.id, agent)
    this.announce()
    return agent
  }

  private async load() {
    const entries = (await orMissing(readWithRetry(() => readdir(agentsRoot(), { withFileTypes: true })))) ?? []
    for (const entry of entries) {
      if (!entry.isDirectory()) continue
      try {
        const { value: agent, blocked } = await readWithBackup(
          recordOf(entry.name),
          (card) => this.normalize(card) ?? null,
        )
        if (agent?.id !== entry.name) continue
        if (blocked) this.locked.add(agent.id)
        this.agents.set(agent.id, agent)
        // Another home is the user's own folder, and so is what Claude Code remembers of it.
        if (agent.home === defaultHome(agent.id)) {
          await bringProgramMemory(agent.home).catch((error) => console.error('[agents] память Claude Code:', error))
        }
      } catch (error) {
        // The folder stays as it is; the others still load.
        console.error(`[agents] карточка ${entry.name} не прочитана:`, error)
      }
    }
    if (this.agents.size > 0) this.announce()
  }

  private announce() {
    this.deps.changed(this.list())
  }
}
