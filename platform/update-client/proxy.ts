import { messageOf } from '../failure.ts';
import { askPowerShell } from '../powershell.ts';
import type { System } from '../system.ts';

/** Returns no text for an address that needs no proxy. For such an address, Windows returns the address itself. */
const FIND_PROXY = `
$proxy = [Net.WebRequest]::GetSystemWebProxy().GetProxy($data.address)
if ($proxy -and $proxy -ne [Uri]$data.address) { AnswerText $proxy.AbsoluteUri }
`;

/** The proxy that the user has set for an address, as `proxyEnv` of an HTTP agent. */
export async function userProxy(
  { href }: URL,
  { log, system }: { log(message: string): void; system: System },
): Promise<NodeJS.ProcessEnv> {
  if (system.platform !== 'win32') return system.env;
  try {
    const proxy = await askPowerShell(FIND_PROXY, { address: href }, { system });
    return { http_proxy: proxy, https_proxy: proxy };
  } catch (error) {
    log(`update-proxy-setting ${messageOf(error)}`);
    return {};
  }
}
