#include "snapshot/copy/privacy/PrivateNames.h"

#include "snapshot/copy/privacy/NameWords.h"

namespace {

using Category = SensitiveDataCategory;
using Rule = SnapshotSanitizationRule;

struct Signs {
    SensitiveFinding finding;
    /// Found anywhere in a name.
    QStringView parts;
    QStringView words;
    /// A name that ends so is meant whatever the column holds.
    QStringView endings;
};

/// The first that fits counts.
constexpr Signs allSigns[] {
    { { Category::credential, Rule::redact,
        "Column name looks like a credential or secret and should not be copied verbatim." },
      u"accesskey activationkey apikey appkey authcode authkey authorizationcode backupcode ciphertext clientkey "
      "confirmationcode consumerkey cookie credential developerkey encryptionkey hmac licensekey masterkey merchantkey "
      "passcode passphrase passwd password privatekey recoverycode resetcode salt secret securekey securityanswer "
      "securitycode serverkey sessionid sessionkey sharedkey signingkey sshkey token verificationcode",
      u"cvc cvv jwt otp pass pin pwd totp",
      u"apikey cvc cvv otp password passwordhash pin privatekey secret securitycode token" },
    { { Category::email, Rule::fakeEmail, "Column name looks like an email address." },
      u"email emailid mailaddress replyto sentfrom sentto",
      u"bcc cc mail",
      u"email emailaddress" },
    { { Category::ipAddress, Rule::fakeIPAddress, "Column name looks like an IP address." },
      u"forwardedfor remoteaddr",
      u"ip ipaddr ipaddress ipv",
      u"ip ipaddress" },
    { { Category::phone, Rule::fakePhone, "Column name looks like a telephone number." },
      u"contactno contactnumber homeno mobile msisdn officeno phone whatsapp",
      u"cell fax tel",
      u"fax mobile mobileno mobilenumber phone phoneno phonenumber tel" },
    { { Category::birthDate, Rule::shiftDate, "Column name looks like a date of birth." },
      u"birthdate birthday dateofbirth",
      u"dob",
      u"birth birthdate birthday birthtime birthyear dateofbirth dob" },
    { { Category::identity, Rule::redact, "Column name looks like the number of a person, an account or a card." },
      u"accountholder accountno accountnumber bankaccount card deviceid driverlicense driverslicense drivinglicence "
      "identificationid identificationnumber identitynumber insurancenumber lastdigits lastfour licencenumber "
      "licenseno licensenumber licenseplate macaddr medicalrecord nationalid numberplate passport passportid "
      "routingnumber socialinsurance socialsecurity taxid taxnumber taxpayer taxvat vatid vatnumber",
      u"aadhaar bsn cpf curp dni iban imei mrn nif nin sin sinid ss ssn ssnid vat vin visa",
      u"aadhaar accountno accountnumber bsn cardno cardnumber cpf identitynumber insurancenumber nationalid "
      "nationalidnumber nin passportnumber routingnum routingnumber ssn ssnnum taxnumber vatnumber" },
    { { Category::personName, Rule::fakeName, "Column name looks like a person's name." },
      u"createdby displayname familyname firstname forename fullname givenname lastname legalname loginid loginname "
      "maidenname middlename modifiedby nickname realname screenname surname updatedby username",
      u"author fname lname login mname owner sender",
      {} },
    { { Category::postalAddress, Rule::redact, "Column name looks like a postal address." },
      u"address postalcode postcode street suburb village zipcode",
      u"addr city town zip",
      u"postalcode postcode zip zipcode" },
    { { Category::unknown, Rule::preserve, "Column name suggests personal or secret data." },
      u"account allerg avatar backup biometric birth bloodgroup bloodtype citizenship contactperson diagnos disabilit "
      "emergencycontact encrypted ethn facebook fingerprint gender hash income instagram latitude linkedin longitude "
      "marital maritalstatus medication nationality nextofkin photo picture prescription recipient religio resume "
      "salary signature skype symptom telegram twitter useragent",
      u"contact identifier lat lng lon race sex uid wage",
      u"gender income lat latitude lng lon longitude salary sex wage" },
};

bool fit(const Signs &signs, const NameWords &name, ColumnContent content, bool onlyAtEnd)
{
    if (name.endIn(signs.endings))
        return true;
    if (content == ColumnContent::single)
        return false;
    if (onlyAtEnd)
        return name.endIn(signs.parts) || name.endIn(signs.words);
    return name.contain(signs.parts) || name.include(signs.words)
        || (signs.finding.category == Category::personName && name.namePerson());
}

}

const SensitiveFinding *findPrivateName(const NameWords &name, ColumnContent content)
{
    const bool onlyAtEnd = content == ColumnContent::nested || name.endInAspect();
    const auto found
        = std::ranges::find_if(allSigns, [&](const Signs &signs) { return fit(signs, name, content, onlyAtEnd); });
    return found == std::end(allSigns) ? nullptr : &found->finding;
}

bool isNameOfFreeText(const NameWords &name)
{
    return !name.endInAspect()
        && (name.contain(u"biograph comment complaint customfield feedback instruction noncoded remark")
            || name.include(u"answer bio custom note reason")
            || name.endIn(u"body change content data description detail history info memo message metadata note object "
                          "payload reason reply response review subject text value"));
}

bool isNameBesidePerson(const NameWords &name)
{
    return name.endIn(u"blog company first homepage last location middle name num number website");
}
