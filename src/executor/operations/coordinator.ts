import { messageOf, serialQueue } from '#shared/base'
import type { ExecutionOperation, ExecutionRequest, OperationState } from '#shared/team/executor'
import { type ExecutionStore, MOST_MESSAGE } from './store.ts'

/** The command was refused before it had any effect. Whatever else goes wrong leaves its outcome in doubt. */
export class ExecutionRejectedError extends Error {}

export interface ExecutionContext {
  signal: AbortSignal
  /** Records progress of the operation. */
  emit(type: string, value: unknown): void
}

export interface OperationHandler {
  /** Throws for a command that can't be accepted. */
  validate(request: ExecutionRequest): Promise<void>
  execute(request: ExecutionRequest, context: ExecutionContext): Promise<unknown>
  /** Finds the outcome of an unknown operation in stored data, if it can. */
  reconcile?(
    operation: ExecutionOperation,
  ): Promise<{ state: OperationState; result?: unknown; message: string } | undefined>
}

/** Takes each command once, and carries it out beside the others. */
export class ExecutionCoordinator {
  private readonly queue = serialQueue()
  private readonly running = new Map<string, { controller: AbortController; ended: Promise<void> }>()
  private isClosing = false

  constructor(
    readonly store: ExecutionStore,
    private readonly handlers: Readonly<Record<string, OperationHandler>>,
  ) {}

  accept(given: ExecutionRequest): Promise<ExecutionOperation> {
    const request = structuredClone(given)
    return this.queue.run(async () => {
      if (this.isClosing) throw new Error('Исполнитель завершает работу')
      const handler = this.handlerOf(request.kind)
      if (!handler) throw new Error('Неизвестный тип операции')
      if (!this.store.get(request.id)) await handler.validate(request)
      const { fresh, operation } = this.store.claim(request)
      if (fresh) this.start(request, handler)
      return operation
    })
  }

  cancel(id: string, confirmed: boolean): boolean {
    if (confirmed !== true) throw new Error('Подтвердите остановку операции')
    const run = this.running.get(id)
    if (!run) return false
    this.store.event(id, 'operation.stop-requested', { confirmed: true })
    run.controller.abort()
    return true
  }

  reconcile(id: string): Promise<ExecutionOperation> {
    return this.queue.run(async () => {
      const operation = this.store.get(id)
      if (!operation) throw new Error('Операция не найдена')
      if (operation.state !== 'unknown') return operation
      const outcome = await this.handlerOf(operation.kind)?.reconcile?.(operation)
      return outcome ? this.store.finish(id, outcome.state, outcome.result, outcome.message) : operation
    })
  }

  /** Of what an earlier executor has left in doubt, only that waits for the user which stored data don't tell. */
  async reconcileAll(): Promise<void> {
    for (const { id, state } of this.store.list()) {
      if (state === 'unknown') await this.reconcile(id).catch((error) => console.error('[executor] reconcile:', error))
    }
  }

  /** The digest ties the user's word to the receipt that they saw. */
  review(id: string, digest: string, confirmed: boolean): Promise<ExecutionOperation> {
    return this.queue.run(() => {
      const operation = this.store.get(id)
      const isOpen = operation?.state === 'unknown' && !this.running.has(id)
      if (!isOpen || operation.digest !== digest || confirmed !== true) {
        throw new Error('Сверьте неизвестную операцию и подтвердите текущую квитанцию')
      }
      return this.store.finish(
        id,
        'reviewed',
        undefined,
        'Пользователь проверил журналы, процессы и изменения и разрешил отдельные последующие действия. Исход не объявлен успешным; повтора не было.',
      )
    })
  }

  async drain(): Promise<void> {
    while (this.running.size > 0) await Promise.all([...this.running.values()].map(({ ended }) => ended))
  }

  async close(): Promise<void> {
    this.isClosing = true
    await this.queue.settled()
    for (const { controller } of this.running.values()) controller.abort()
    await this.drain()
    this.store.close()
  }

  private handlerOf(kind: string): OperationHandler | undefined {
    return Object.hasOwn(this.handlers, kind) ? this.handlers[kind] : undefined
  }

  private start(request: ExecutionRequest, handler: OperationHandler) {
    const controller = new AbortController()
    // The receipt goes out first.
    const ended = new Promise((resolve) => setImmediate(resolve))
      .then(() => this.execute(request, handler, controller))
      // The next executor finds it running, and calls it unknown.
      .catch((error) => console.error('[executor] operation not settled:', error))
      .finally(() => this.running.delete(request.id))
    this.running.set(request.id, { controller, ended })
  }

  private async execute(request: ExecutionRequest, handler: OperationHandler, controller: AbortController) {
    const { id } = request
    const emit = (type: string, value: unknown) => {
      try {
        this.store.event(id, type, value)
      } catch (error) {
        controller.abort()
        throw error
      }
    }
    try {
      const result = await handler.execute(request, { signal: controller.signal, emit })
      this.store.finish(id, 'complete', result)
    } catch (error) {
      if (error instanceof ExecutionRejectedError) {
        this.store.finish(id, 'rejected', undefined, messageOf(error).slice(0, MOST_MESSAGE))
        return
      }
      console.error(`[executor] ${request.kind}:`, error)
      const message = 'Исход операции требует сверки. Повтор не выполнялся; журналы сохранены.'
      this.store.finish(id, 'unknown', undefined, message)
    }
  }
}
