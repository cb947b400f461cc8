/*
 * Keeps two tables of ways to make an image and hands out their entries. A lookup takes an
 * unchecked value, refuses it unless it is an own key of its table, and returns a new object with
 * that key beside the fields of the entry. The tables are frozen to their depth when the module
 * loads, because nested values are shared with callers.
 */
import type {
  ImageCapability,
  ImageProtocol,
  ProtocolCapability,
} from '../../contract/images/capabilities.ts';
import { ARK } from '../../contract/service-addresses.ts';
import { refuse } from '../../platform/refusal.ts';

/**
 * Also fills `source_url` of a prompt budget, so that field isn't a web address in every entry.
 */
const EARLIER_CONTRACT = 'earlier-provider-contract';
const LOCAL_RENDERER = 'local-renderer';

/**
 * `satisfies` demands an entry for each `ImageProtocol`, while `as const` keeps the literal types.
 * The order here is the order of `all()`.
 */
export const PROTOCOLS = frozen({
  jimeng46_cv: {
    reference_input_limit: 14,
    source: EARLIER_CONTRACT,
    provider: '即梦',
    prompt_budget: {
      hard_max_chars: 800,
      recommended_zh_chars: null,
      recommended_en_words: null,
      source_url: EARLIER_CONTRACT,
    },
  },
  seedream_images_v3: {
    reference_input_limit: 10,
    source: EARLIER_CONTRACT,
    provider: 'Seedream',
  },
  ark_seedream_5_flash: {
    provider: '火山方舟 Seedream',
    model_alias: 'doubao-seedream-5-0-flash',
    model_id: ARK.imagesModel,
    base_url: ARK.address,
    endpoint_path: ARK.imagesPath,
    auth: 'bearer',
    reference_input_limit: 10,
    reference_input_min_for_multi: 2,
    size_modes: ['1K', '1.5K', '2K', '2048x2048'],
    pixel_total_range: [921_600, 4_624_220],
    aspect_ratio_range: [1 / 16, 16],
    response_formats: ['url', 'b64_json'],
    stream: false,
    supports_query: false,
    provider_idempotency: false,
    timeout_ms: 240_000,
    timeout_source: 'connector-local-protection',
    version: '2026-10-03',
    model_version: '5.0 Flash (260915)',
    sequential_image_generation: false,
    unknown_result: 'never_resend',
    idempotency: 'app_attempt_body_hash_only',
    prompt_budget: {
      hard_max_chars: null,
      recommended_zh_chars: 300,
      recommended_en_words: 600,
      source_url: ARK.imagesDocumentation,
    },
    source_url: ARK.imagesDocumentation,
    source: 'official-ark-contract-reviewed-2026-10-03',
  },
} as const satisfies Record<ImageProtocol, ImageCapability>);

/** The ways to make an image without an image service, and what each one draws. */
export const LOCAL_PROTOCOLS = frozen({
  local_standard_hero: { source: LOCAL_RENDERER, role: 'standard_hero' },
  local_t1_template: { source: LOCAL_RENDERER, role: 'marketing_t1' },
  local_marketing_v2: { source: LOCAL_RENDERER, role: 'marketing_v2' },
  local_detail_template: { source: LOCAL_RENDERER, role: 'typed_detail' },
  local_sku_standardization: { source: LOCAL_RENDERER, role: 'standard_sku' },
} as const);

/**
 * The result can be changed at its top level only; what lies deeper is the frozen table itself.
 * For `undefined` and `null` the message ends after the colon.
 */
export function capabilityFor(protocol: unknown): ProtocolCapability {
  if (!isKey(PROTOCOLS, protocol)) throw refuse(`不支持的图片渠道协议：${protocol ?? ''}`);
  return { protocol, ...PROTOCOLS[protocol] };
}

/** Nobody asks for it yet. */
export function localCapabilityFor(method: unknown) {
  if (!isKey(LOCAL_PROTOCOLS, method)) throw refuse(`不支持的本地做图方式：${method ?? ''}`);
  return { method, ...LOCAL_PROTOCOLS[method] };
}

export function all() {
  return Object.keys(PROTOCOLS).map(capabilityFor);
}

/**
 * Without the test for a string, `['jimeng46_cv']` would pass, since `Object.hasOwn` turns an
 * array into text.
 */
function isKey<Table extends object>(table: Table, key: unknown): key is keyof Table {
  return typeof key === 'string' && Object.hasOwn(table, key);
}

/** All callers share the tables, so nobody may change them. */
function frozen<Table extends object>(table: Table): Table {
  // `Object.freeze` reaches one level only, so members go first, arrays included. `null` is an
  // object for `typeof` and would make `Object.values` throw. A table that contains itself would
  // never end.
  for (const member of Object.values(table)) if (typeof member === 'object' && member) frozen(member);
  return Object.freeze(table);
}
