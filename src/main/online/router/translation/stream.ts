// Pieces of a chat-completions answer as the events of the Messages API.

import { idOrNothing, isRecord, onlyObjects, textOrEmpty } from '#shared/base'
import { firstChoice, NO_CACHE, stopReason, textOf, usageOf } from './answer.ts'
import { type ErrorAnswer, finishError, mapStreamError } from './errors.ts'
import { type CallIds, newMessageId } from './ids.ts'

/** While the model thinks or writes a long call, the client hears this often that the answer goes on. */
const PING_EVERY_MS = 5000

type Json = Record<string, unknown>
type Emit = (event: Json & { type: string }) => void

interface ToolCall {
  /** The number of its block; a call that waits for the end has none. */
  index?: number
  id: string
  name: string
  started: boolean
  /** Argument text that came before the name, or for a call that waits. */
  held: string
  gotArguments: boolean
}

const argumentText = (args: unknown): string => (isRecord(args) ? JSON.stringify(args) : textOrEmpty(args))

interface StreamStart {
  model: string
  /** The estimate that stands until the service tells the number. */
  inputTokens: number
  callId: CallIds
  emit: Emit
}

/**
 * The Messages API has one open block at a time, and the client acts on a block as soon as it is closed. So the first
 * tool call is streamed, while further calls, and text that comes after a call, wait for the end of the answer.
 */
export class StreamTranslator {
  readonly #inputTokens: number
  readonly #callId: CallIds
  readonly #emit: Emit
  readonly #calls = new Map<number, ToolCall>()
  #ended = false
  #nextIndex = 0
  #openText: number | undefined
  #openCall: ToolCall | undefined
  #heldText = ''
  #finish: unknown
  #usage: unknown
  #lastPing = 0

  /** The client hears at once that its request is being answered. */
  constructor({ model, inputTokens, callId, emit }: StreamStart) {
    this.#inputTokens = inputTokens
    this.#callId = callId
    this.#emit = emit
    const usage = { input_tokens: inputTokens, output_tokens: 0, ...NO_CACHE }
    const message = { id: newMessageId(), type: 'message', role: 'assistant', model, content: [] }
    emit({ type: 'message_start', message: { ...message, stop_reason: null, stop_sequence: null, usage } })
    emit({ type: 'ping' })
  }

  get isEnded(): boolean {
    return this.#ended
  }

  /** The service has told why the answer ends. */
  get finished(): boolean {
    return Boolean(this.#finish)
  }

  /** The service is still there. */
  keepalive(): void {
    if (!this.#ended) this.#emit({ type: 'ping' })
  }

  chunk(piece: Json): void {
    if (this.#ended) return
    if (piece.error) this.fail(mapStreamError(piece.error))
    else this.#answer(piece)
  }

  #answer(piece: Json): void {
    this.#usage = piece.usage ?? this.#usage
    const choice = firstChoice(piece)
    if (!choice) return
    const delta = isRecord(choice.delta) ? choice.delta : {}
    const text = textOf(delta.content)
    // The client never gets the model's thinking: it could not be sent back signed.
    if (!text && (delta.reasoning_content || delta.reasoning)) this.#pingNowAndThen()
    if (text) this.#text(text)
    for (const call of onlyObjects(delta.tool_calls)) this.#tool(call)
    this.#finish = choice.finish_reason || this.#finish
  }

  /** The service's stream is over. */
  end(): void {
    if (this.#ended) return
    this.#closeOpen()
    for (const call of this.#calls.values()) {
      if (call.index !== undefined) continue
      call.index = this.#nextIndex++
      this.#openCall = call
      this.#closeOpen()
    }
    if (this.#heldText) {
      this.#text(this.#heldText)
      this.#closeOpen()
    }
    const failure = finishError(this.#finish)
    if (failure) this.fail(failure)
    else this.#stop()
  }

  #stop(): void {
    this.#ended = true
    const delta = { stop_reason: stopReason(this.#finish, this.#calls.size > 0), stop_sequence: null }
    this.#emit({ type: 'message_delta', delta, usage: usageOf(this.#usage, this.#inputTokens) })
    this.#emit({ type: 'message_stop' })
  }

  /** Nothing follows the error, and open blocks stay open. */
  fail({ body }: ErrorAnswer): void {
    if (this.#ended) return
    this.#ended = true
    this.#emit(body)
  }

  #pingNowAndThen(): void {
    const now = Date.now()
    if (now - this.#lastPing <= PING_EVERY_MS) return
    this.#lastPing = now
    this.#emit({ type: 'ping' })
  }

  #openBlock(index: number, block: Json): void {
    this.#emit({ type: 'content_block_start', index, content_block: block })
  }

  #delta(index: number, delta: Json): void {
    this.#emit({ type: 'content_block_delta', index, delta })
  }

  #text(text: string): void {
    if (this.#openCall) {
      this.#heldText += text
      return
    }
    if (this.#openText === undefined) {
      this.#openText = this.#nextIndex++
      this.#openBlock(this.#openText, { type: 'text', text: '' })
    }
    this.#delta(this.#openText, { type: 'text_delta', text })
  }

  #callOf({ index, id }: Json): ToolCall {
    const last = this.#calls.size - 1
    const key = Number.isInteger(index) ? (index as number) : idOrNothing(id) ? last + 1 : Math.max(0, last)
    const known = this.#calls.get(key)
    if (known) return known
    const call: ToolCall = { id: '', name: '', started: false, held: '', gotArguments: false }
    this.#calls.set(key, call)
    if (!this.#openCall) {
      this.#closeOpen()
      call.index = this.#nextIndex++
      this.#openCall = call
    }
    return call
  }

  #tool(piece: Json): void {
    const call = this.#callOf(piece)
    this.#pingNowAndThen()
    const { name, arguments: args } = isRecord(piece.function) ? piece.function : {}
    call.id ||= textOrEmpty(piece.id)
    call.name += textOrEmpty(name)
    if (call === this.#openCall && call.name) this.#startCall(call)
    const text = argumentText(args)
    if (!text) return
    call.gotArguments = true
    if (call.started) this.#arguments(call, text)
    else call.held += text
  }

  #arguments({ index = 0 }: ToolCall, text: string): void {
    this.#delta(index, { type: 'input_json_delta', partial_json: text })
  }

  #startCall(call: ToolCall): void {
    if (call.started) return
    call.started = true
    const { index = 0, id, name, held } = call
    this.#openBlock(index, { type: 'tool_use', id: this.#callId(id || undefined), name, input: {} })
    if (held) this.#arguments(call, held)
  }

  #closeOpen(): void {
    const call = this.#openCall
    if (call) {
      this.#startCall(call)
      if (!call.gotArguments) this.#arguments(call, '{}')
    }
    const index = call?.index ?? this.#openText
    this.#openCall = undefined
    this.#openText = undefined
    if (index !== undefined) this.#emit({ type: 'content_block_stop', index })
  }
}
