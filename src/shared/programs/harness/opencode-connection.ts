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
  /** Through the model router, which needs nothing but the model. */
  router?: true
  provider: OpenCodeProvider
  apiKey: string
  model: string
  baseUrl?: string
  protocol?: OpenCodeProtocol
}
