// Work of this folder that the cloud runs instead of a device.
import {
  Registration,
  RegistrationList,
  RegistrationSubject,
  RegistrationTerms,
} from '../../model/cloud/cloud-registrations.ts';
import { record, z } from '../../util/schema.ts';
import { method } from '../rpc.ts';
import { Filled, Nothing } from './fields.ts';

export const registrationMethods = {
  'registration.terms': method(RegistrationSubject, RegistrationTerms),
  'registration.approve': method(
    RegistrationSubject.extend({ timezone: Filled, fireNow: z.boolean().default(false) }),
    record({ registration: Registration }),
  ),
  'registration.list': method(Nothing, RegistrationList),
  /** `takeBack`: the cloud is known not to run the work, so the devices take it back even while it is out of reach. */
  'registration.end': method(RegistrationSubject.extend({ takeBack: z.boolean().default(false) }), Nothing),
};
