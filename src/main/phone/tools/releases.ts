import { platform } from '#shared/platform'

/** The server's version on the phone must be the one that we speak. */
export const SCRCPY_VERSION = '3.3.4'
const PLATFORM_TOOLS = '37.0.1'
const GO_IOS = '1.3.2'

export type PhoneToolId = 'adb' | 'scrcpy' | 'go-ios'

interface ToolRelease {
  url: string
  /** Of the whole download. */
  sha256: string
  kind: 'zip' | 'file'
}

export interface PhoneTool {
  version: string
  /** Any other version is of no use. */
  isExact?: true
  executable: string
  /** The tool's folder among those of the profile. */
  folder: string
  /** The name under which the user may have installed it himself. */
  onPath?: string
  releases: Partial<Record<'win32' | 'darwin' | 'linux' | 'any', ToolRelease>>
  /** What to do on a system without a release. */
  otherwise?: string
}

export type PhoneToolTable = Readonly<Record<PhoneToolId, PhoneTool>>

const fromGoogle = (system: string, sha256: string): ToolRelease => ({
  url: `https://dl.google.com/android/repository/platform-tools_r${PLATFORM_TOOLS}-${system}.zip`,
  sha256,
  kind: 'zip',
})

const onGitHub = (project: string, version: string, file: string) =>
  `https://github.com/${project}/releases/download/v${version}/${file}`

const goIos = (file: string, sha256: string): ToolRelease => ({
  url: onGitHub('danielpaulus/go-ios', GO_IOS, file),
  sha256,
  kind: 'zip',
})

export const PHONE_TOOLS: PhoneToolTable = {
  adb: {
    version: PLATFORM_TOOLS,
    executable: platform.exeName('adb'),
    folder: 'platform-tools',
    onPath: 'adb',
    releases: {
      win32: fromGoogle('win', '45f4d63113e895ebde0c90f194099a4676b6ac653bd28d54314a9e022bbc1a99'),
      darwin: fromGoogle('darwin', 'ee39ad5967e95c2a07f04dbcbde96b1a0c916ba376096db5d2f498b7727a5d1d'),
    },
    otherwise: 'Установите пакет adb (в Fedora и Arch он называется android-tools)',
  },
  scrcpy: {
    version: SCRCPY_VERSION,
    isExact: true,
    executable: 'scrcpy-server.jar',
    folder: 'scrcpy',
    releases: {
      any: {
        url: onGitHub('Genymobile/scrcpy', SCRCPY_VERSION, `scrcpy-server-v${SCRCPY_VERSION}`),
        sha256: '8588238c9a5a00aa542906b6ec7e6d5541d9ffb9b5d0f6e1bc0e365e2303079e',
        kind: 'file',
      },
    },
  },
  'go-ios': {
    version: GO_IOS,
    executable: platform.exeName('ios'),
    folder: 'go-ios',
    releases: {
      win32: goIos('go-ios-win.zip', '939c6bcaafed183a92afb9f79cc11b1f935fa6389bfc94d3902e3f52c4dff3fe'),
      darwin: goIos('go-ios-mac.zip', '100f225bfdd039081bcbdaf45029df3e67032673f3e0ca1fa3c050898c230c57'),
    },
    otherwise: 'Подготовить iPhone можно в YeltoCode на Windows или macOS',
  },
}
