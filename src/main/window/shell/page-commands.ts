import { randomBytes } from 'node:crypto'
import type { CommandAnswer, CommandPayload, PageCommand } from '#bridge'
import type { AppPage } from '#desktop'
import { isRecord } from '#shared/base'
import type { ControlInvoke } from '#shared/window/shell'

/** The time limit of a command; the page waits equally long for its workspaces to load. */
const TIMEOUT_MS = 15_000

export interface ControlResponse {
  id: string
  result: unknown
  error?: string
}

interface PendingCommand {
  cmd: PageCommand
  resolve(result: unknown): void
  reject(error: Error): void
  timer: NodeJS.Timeout
}

/** The page may have been replaced by one of another version. What every reader walks through must be there. */
const fits = (cmd: PageCommand, result: unknown) =>
  isRecord(result) && (cmd !== 'list' || Array.isArray(result.workspaces))

/** Asks the main window's page to do what the user could do there, and waits for its answer. */
export class PageCommands {
  private readonly pending = new Map<string, PendingCommand>()
  /** commands for pages whose scripts do not run yet */
  private readonly loading = new WeakMap<AppPage, ControlInvoke[]>()

  /** From now on commands wait while the page loads a document. Call it before the page's first load. */
  followPage(page: AppPage): void {
    const hold = () => {
      if (!this.loading.has(page)) this.loading.set(page, [])
    }
    hold()
    page.on('gone', hold)
    page.on('navigated', ({ sameDocument }) => {
      if (!sameDocument) hold()
    })
    page.on('loaded', () => {
      const commands = this.loading.get(page) ?? []
      this.loading.delete(page)
      for (const command of commands) if (this.pending.has(command.id)) page.send('control:invoke', command)
    })
  }

  request<Name extends PageCommand>(
    page: AppPage | undefined,
    cmd: Name,
    payload: CommandPayload<Name>,
  ): Promise<CommandAnswer<Name>> {
    if (!page || page.isDestroyed()) return Promise.reject(new Error('Окно YeltoCode ещё не готово'))
    const id = randomBytes(8).toString('hex')
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        this.pending.delete(id)
        reject(new Error(`Таймаут команды ${cmd}`))
      }, TIMEOUT_MS).unref()
      this.pending.set(id, { cmd, resolve, reject, timer })
      const command = { id, cmd, payload, until: Date.now() + TIMEOUT_MS }
      const waiting = this.loading.get(page)
      if (waiting) waiting.push(command)
      else page.send('control:invoke', command)
    })
  }

  /** An answer that comes after its time-out is dropped. */
  handleControlResponse({ id, result, error }: ControlResponse): void {
    const command = this.pending.get(id)
    if (!command) return
    this.pending.delete(id)
    clearTimeout(command.timer)
    if (error) command.reject(new Error(error))
    else if (fits(command.cmd, result)) command.resolve(result)
    else command.reject(new Error(`Окно не поняло команду ${command.cmd}: обновите приложение`))
  }
}
