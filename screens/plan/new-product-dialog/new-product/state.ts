import type { ListedImagePlan } from '../../../../contract/images/saved-plans.ts';
import type { ReferencePreview } from '../../../../contract/products/marketplace-product.ts';
import type { ImagePlanStart, TemplatePreview } from '../../../../contract/products/plan-start.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import type { IntakeSkuRow } from '../new-product-skus.ts';
import type { TemplatePhoto } from '../photos/index.ts';

export interface NewProductState {
  /** The dialog is shown. */
  open: boolean;
  name: string;
  /** A name that the seller has typed is never replaced. "selected" is that of the plan that was open last. */
  nameFrom: 'seller' | 'template' | 'selected' | 'opening';
  /** What the seller adds in their own words. */
  materials: string;
  link: string;
  /** The page behind the link is being read. All else can be entered meanwhile. */
  isReading: boolean;
  /** The plan learns from this product. The template can then be left out. */
  reference: ReferencePreview | null;
  /** Where the empty template was saved. */
  downloadedTo: string;
  template: TemplatePreview | null;
  /** The template that was not read. Photos wait for a better one, because recognising them is paid for. */
  unread: File | null;
  /** No answer has come for it. Only then it helps to read the same file again. */
  isUnanswered: boolean;
  skus: readonly IntakeSkuRow[];
  /** What the template says about photos. */
  templatePhotos: readonly TemplatePhoto[];
  imageStart: ImagePlanStart;
  /** The image plan that "from_existing" begins with. */
  origin: ListedImagePlan | null;
  /** What runs now. Nothing else can be begun meanwhile. */
  busy: 'checking' | 'creating' | 'generating' | null;
  /** Why the last work has failed, at the place where it was begun. */
  failures: Readonly<Record<Place, string>>;
  /** Nobody knows whether the product was created. Only the same request can be sent again. */
  inDoubt: boolean;
  /** Set once the product exists. From then on, only its plan is missing. */
  product: OpenProduct | null;
}

export type Place = 'template' | 'reference' | 'creation';

export const NOTHING_ENTERED: Omit<NewProductState, 'open'> = {
  name: '',
  nameFrom: 'opening',
  materials: '',
  link: '',
  isReading: false,
  reference: null,
  downloadedTo: '',
  template: null,
  unread: null,
  isUnanswered: false,
  skus: [],
  templatePhotos: [],
  imageStart: 'system_default',
  origin: null,
  busy: null,
  failures: { template: '', reference: '', creation: '' },
  inDoubt: false,
  product: null,
};
