const VPN_NAMES = [
  /wintun/i,
  /wireguard|\b(?:a?wg|amn)\d*\b/i,
  /\btun\d*\b/i,
  /\btap\b|tap-windows/i,
  /\bppp\b|l2tp|pptp|ikev2|sstp/i,
  /openvpn|tailscale|zerotier|nordlynx|nordvpn|proton|mullvad|expressvpn|surfshark|cloudflare|warp|amnezia|hiddify/i,
  /v2ray|xray|clash|sing-?box|nekoray|karing|outline|shadowsocks|throne/i,
  // Clash Verge and other programs with the same core.
  /mihomo|^meta$/i,
  /vpn/i,
]

export const nameLooksLikeVpn = (name: string): boolean => VPN_NAMES.some((pattern) => pattern.test(name.trim()))

/** Mesh networks join machines; the internet traffic does not go through them. */
export const nameLooksLikeMeshVpn = (name: string): boolean => /radmin|hamachi|tailscale|zerotier/i.test(name)
