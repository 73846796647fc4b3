/** A model that the router offers. */
export interface RouterModel {
  id: string
  label: string
  vendor: string
  /** Kopecks for a million tokens. */
  inKopPerMtok: number
  outKopPerMtok: number
  /** In tokens; 0 when the service does not say. */
  context: number
  maxOutput: number
  /** The model answers now. */
  live: boolean
  featured: boolean
}

export interface RouterView {
  /** This build names an address of the service. */
  available: boolean
  signedIn: boolean
  /** Some agent program works through the router. */
  enabled: boolean
  hasKey: boolean
  /** Null when the service did not tell. */
  balanceKop: number | null
  /** The best choices first. */
  models: RouterModel[]
  selectedModel: string
  claudeDefault: boolean
  opencode: boolean
  topupUrl: string
  baseUrl: string
  bridge: { running: boolean; port: number }
  error?: string
  /** When the balance was last asked; 0 for never. */
  updatedAt: number
}

export interface RouterOpencodeChange {
  view: RouterView
  note?: string
}

export interface RouterTopup {
  ok: true
  /** The account's cabinet opened in a window of ours; otherwise in the system's browser. */
  portal: boolean
  error?: string
}
