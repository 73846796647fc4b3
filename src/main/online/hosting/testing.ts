import { packProject } from './project/archive.ts'
import { collectProject } from './project/collect.ts'
import { keysOfProject } from './project/keys.ts'
import { localAddressesOfProject } from './project/local-addresses.ts'
import type { Project } from './project/thread.ts'

/** Reads a project without the thread, which needs the built programs. */
export async function openProject(folder: string, syncEnv: boolean): Promise<Project> {
  const bundle = await collectProject(folder, folder, syncEnv)
  const pack = async () => packProject(bundle)
  const keys = async () => keysOfProject(bundle)
  const localAddresses = async () => localAddressesOfProject(bundle)
  return { summary: { ...bundle, files: bundle.files.length }, pack, keys, localAddresses, close() {} }
}
