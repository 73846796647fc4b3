import type { OpenCodeProtocol, OpenCodeProvider } from './opencode-endpoint.ts'

export interface OpenCodeConnectionView {
  provider: OpenCodeProvider
  configured: boolean
  model: string
  baseUrl?: string
  protocol?: OpenCodeProtocol
  router?: true
}

/** A connection as the user enters it. */
export interface OpenCodeConnectionInput {
  provider: OpenCodeProvider
  apiKey: string
  model: string
  baseUrl?: string
  protocol?: OpenCodeProtocol
}
