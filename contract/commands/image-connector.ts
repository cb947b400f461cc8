import type { ProtocolCapability } from '../images/capabilities.ts';
import type { ConnectionTest, ImageChannel, ImageProfileForm } from '../images/channels.ts';
import type {
  AcceptanceTexts,
  ExtraRetry,
  ImageReplacement,
  LabelRect,
  RejectedSlot,
  Settlement,
} from '../images/decisions.ts';
import type { ConnectorPlanView, FailureReason, ImagePlanState } from '../images/making.ts';
import type { DiagnosticsView } from '../images/provider-diagnostic.ts';
import type { ImageRights, RightsSnapshot } from '../images/rights.ts';
import type { SourcePhotos } from '../images/source-images.ts';
import type { ProductView } from '../products/listing-jobs.ts';
import { type Nothing, page } from './declare.ts';

/** The seller's image services, and the planned images that they make: each is checked, and the seller accepts them. */
export const imageConnectorCommands = {
  'sop.image_profiles': page.toHost<Nothing, ImageChannel[]>(),
  'sop.image_profile_save': page.toHost<ImageProfileForm, ImageChannel[]>(),
  'sop.image_connection_test': page.toHost<{ profile_id: string }, ConnectionTest>(),
  /** Plans how the images of an order are made. It costs nothing. The same request again gets the same plan. */
  'sop.image_plan': page.toHost<
    {
      id: string;
      request_id: string;
      profile_id: string;
      /** The next two are only read when nobody has planned the images. */
      reference_ids?: string[];
      detail_count?: number;
    },
    ConnectorPlanView
  >(),
  /** Asks the seller in a window of the host, and then begins to make the images. */
  'sop.image_run': page.toHost<
    {
      plan_id: string;
      approval_digest: string;
      /** With `extra_retry`, exactly that image. */
      rejected_slots?: RejectedSlot[];
      extra_retry?: ExtraRetry;
      /** Only of local programs, and without the two before. */
      local_replacement?: ImageReplacement;
      ai_label_evidence?: string;
    },
    ConnectorPlanView
  >(),
  'sop.image_status': page.toHost<
    | { plan_id: string; diagnostics_only?: boolean }
    /** All plans of a product, without pictures; with `request_id`, the photos of its order. */
    | { id: string; request_id?: string; diagnostics_only?: boolean }
    | { diagnostics_only: true },
    ConnectorPlanView | ConnectorPlanView[] | SourcePhotos | DiagnosticsView | DiagnosticsView[]
  >(),
  /** The image that is under way is still finished. */
  'sop.image_pause': page.toHost<{ plan_id: string }, ConnectorPlanView>(),
  /**
   * A person says how a call has ended, after a question in a window of the host. Without `slot_id`, it is the check of the
   * whole set. Nothing is sent because of it.
   */
  'sop.image_settle': page.toHost<
    { plan_id: string; slot_id?: string; call_id: string; settlement: Settlement },
    ConnectorPlanView
  >(),
  /** Puts the finished images into the listing. */
  'sop.image_accept': page.toHost<
    { plan_id: string; visual_confirmed: true } & Partial<AcceptanceTexts>,
    ProductView
  >(),
  /** Saves what the image service's people need to find a request. Null when the seller has chosen no file. */
  'sop.image_recovery_export': page.toHost<{ plan_id: string; slot_id: string }, { exported: true } | null>(),
  /** Reads their answer, and fetches its picture. The next run finishes the image, and pays nothing. */
  'sop.image_recover_response': page.toHost<{ plan_id: string; slot_id: string }, ConnectorPlanView | null>(),
  /** Marks SKU images as made with AI. */
  'sop.image_auxiliary_label': page.toHost<
    { plan_id: string; items: { slot_id: string; expected_sha256: string; rect: LabelRect }[] },
    ConnectorPlanView
  >(),
  'sop.image_auxiliary_label_review': page.toHost<{ plan_id: string }, ConnectorPlanView>(),

  // No page sends the following yet.
  'sop.image_capabilities': page.toHost<Nothing, ProtocolCapability[]>(),
  'sop.image_license_registry': page.toHost<Nothing, RightsSnapshot[]>(),
  'sop.image_license_save': page.toHost<Partial<ImageRights> & { base_revision: number }, RightsSnapshot>(),
  'sop.image_plan_reference_rights_confirm': page.toHost<
    {
      plan_id: string;
      approval_digest: string;
      source_sha256: string;
      evidence_ref?: string;
      basis?: string;
    },
    ConnectorPlanView
  >(),
  /** Whether the images would still fit the product. It changes nothing. */
  'sop.image_reference_check': page.toHost<
    { plan_id: string },
    {
      plan_id: string;
      accepted_plan_unchanged: boolean;
      prospective: true;
      stored_state: ImagePlanState;
      check_state: 'ready' | 'needs_review';
      failure_reasons: Partial<FailureReason>[];
    }
  >(),
};
