export type Tier = 'bronze' | 'silver' | 'gold' | 'platinum' | 'secret'

/** As the main process sends it when it is unlocked. */
export interface Achievement {
  id: string
  title: string
  description: string
  /** A heading, in Russian. */
  category: string
  tier: Tier
  /** An emoji. */
  icon: string
  metric: string
  threshold: number
  secret?: boolean
  /** What a toast says in place of the description. */
  flavor?: string
}
