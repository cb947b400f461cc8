import type { DraftForm } from '../../contract/drafts.ts';
import type { AdoptedSkuText, CopySkills, ProductionModule } from '../../contract/preparation.ts';
import { refuse } from '../../platform/refusal.ts';
import { skuFactIds } from '../sources/sku-fact-ids.ts';
import { moduleInputDigest, same } from './digests.ts';
import { normalizedDraft, type Preparation, type ProductDraft, type ProductJob } from './record.ts';
import type { Services, Work } from './work.ts';
